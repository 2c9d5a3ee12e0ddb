// What games need beside their code: the exported scenes, their assets and the index of their scripts. Whatever works on
// records, texts and files alone lives here. Projects and plug-ins get the operations as well, which are made of the editor's own
// code: see src/project/pack/package.

export { CanceledError, CancellationToken } from "./cancellation.ts";
export { type AssetExport, type ExportCache, exportAssets } from "./export/assets.ts";
export * from "./export/extract-textures.ts";
export type { ExportFiles } from "./export/host.ts";
export { createScriptIndex, findScripts, type ScriptAttachment, scriptIndexMark, selectScripts } from "./export/script-index.ts";
export type * from "./operations.ts";
export type { UploadOptions } from "./upload/s3.ts";
