/*
 * Describes the kinds of assets that consist of text, and the project file, by how they show and
 * what opens them. Code and shaders go to the code editor and markdown to the inspector, while
 * style sheets and the project file have only a thumbnail here. New TypeScript files start as a
 * copy of a template that lies in the application's folder.
 */
import { application, files, paths } from "desktop-shell/page";
import { FileCode, FileText, FileType } from "lucide-react";
import logo from "../../assets/icon.svg";
import { openInCodeEditor } from "../editor/code-editor.ts";
import type { Editor } from "../editor/main.tsx";
import { inspectFile } from "./inspect.ts";
import type { AssetKind } from "./kind.ts";
import { createAsset } from "./new-asset.ts";
import { EditorInspectorMarkdownComponent } from "./previews/markdown.tsx";
import { getScriptMenu } from "./run-script.ts";
import { icon } from "./thumbnails/icons.tsx";

const yellow = icon(FileCode, { className: "text-yellow-500" });

export const script: AssetKind = { Thumbnail: yellow, getMenu: getScriptMenu, open: openInCodeEditor };
export const jsx: AssetKind = { Thumbnail: yellow, open: openInCodeEditor };
export const typescript: AssetKind = {
	create: [
		[
			{ text: "Class-based Script", make: (editor, folder) => addScript(editor, folder, "class-based-script.ts") },
			{ text: "Function-based Script", make: (editor, folder) => addScript(editor, folder, "function-based-script.ts") },
		],
	],
	home: "src",
	Thumbnail: icon(FileCode, { className: "text-blue-500" }),
	open: openInCodeEditor,
};
export const shader: AssetKind = { Thumbnail: icon(FileCode), open: openInCodeEditor };
export const style: AssetKind = { Thumbnail: icon(FileType) };
export const markdown: AssetKind = {
	Thumbnail: icon(FileText, { size: 80 }),
	Preview: EditorInspectorMarkdownComponent,
	open: inspectFile,
};
export const project: AssetKind = { Thumbnail: () => <img src={logo} alt="" draggable={false} className="m-auto size-16" /> };

/**
 * The template is read first: if that fails, `createAsset` isn't called and no new file is begun.
 * The callback gets the path to write to from `createAsset`, so "new-script" needn't be the final
 * name.
 */
async function addScript(editor: Editor, folder: string, template: string): Promise<void> {
	const text = await files.readText(paths.join(application.folder, "assets", template));
	await createAsset(editor, folder, "new-script", "typescript", (path) => files.write(path, text));
}
