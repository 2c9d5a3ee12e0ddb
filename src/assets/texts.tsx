import { FileCode, FileText, FileType } from "lucide-react";
import logo from "../../assets/icon.svg";
import { openInCodeEditor } from "../editor/code-editor.ts";
import { inspectFile } from "./inspect.ts";
import type { AssetKind } from "./kind.ts";
import { icon } from "./pictures/pictures.tsx";
import { getScriptMenu } from "./run-script.ts";

const yellow = icon(FileCode, { className: "text-yellow-500" });

export const script: AssetKind = { Picture: yellow, getMenu: getScriptMenu, open: openInCodeEditor };
export const jsx: AssetKind = { Picture: yellow, open: openInCodeEditor };
export const typescript: AssetKind = { Picture: icon(FileCode, { className: "text-blue-500" }), open: openInCodeEditor };
export const shader: AssetKind = { Picture: icon(FileCode), open: openInCodeEditor };
export const style: AssetKind = { Picture: icon(FileType) };
export const markdown: AssetKind = { Picture: icon(FileText, { size: 80 }), open: inspectFile };
export const project: AssetKind = { Picture: () => <img src={logo} alt="" draggable={false} className="m-auto size-16" /> };
