// What games need in addition to their code: exported scenes, their assets and the index of their scripts. This package contains
// everything that only uses records, strings and files. Projects and plug-ins also get the operations, which contain code of the
// editor: see src/project/pack/package.

export { CanceledError, CancellationToken } from "./cancellation.ts";
export { type AssetExport, type ExportCache, exportAssets } from "./export/assets.ts";
export * from "./export/extract-textures.ts";
export type { ExportFiles } from "./export/host.ts";
export { createScriptIndex, findScripts, type ScriptAttachment, scriptIndexMark, selectScripts } from "./export/script-index.ts";
export type * from "./operations.ts";
export type { UploadOptions } from "./upload/s3.ts";
