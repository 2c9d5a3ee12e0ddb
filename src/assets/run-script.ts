import { modules } from "desktop-shell/page";
import type { Editor } from "../editor/main.tsx";
import { askForTrust } from "../project/load/trust.ts";
import { reasonOf } from "../tools/reason.ts";
import { compileScriptFromAssets } from "../tools/scripts/compile-script.ts";
import type { MenuEntry } from "../ui/menu-groups.tsx";
import type { AssetProps } from "./kind.ts";

export const getScriptMenu = ({ editor, path }: AssetProps): MenuEntry[][] => [
	[{ text: "Run script...", run: () => runScript(editor, path) }],
];

/** Hands the editor to the function "main" of a script of the project. */
async function runScript(editor: Editor, path: string): Promise<void> {
	const { console, assets } = editor.layout;
	if (!assets.projectFolder || !(await askForTrust(assets.projectFolder))) {
		return;
	}
	let compiled: string;
	try {
		compiled = await compileScriptFromAssets(path);
	} catch (error) {
		console.error(`Failed to compile script: ${reasonOf(error)}`);
		return;
	}
	try {
		const script = modules.requireAnew(compiled) as { main(editor: Editor): unknown }; // the contract of these scripts
		await script.main(editor);
	} catch (error) {
		console.error(`Failed to run script: ${reasonOf(error)}`);
	}
}
