import { modules } from "desktop-shell/page";
import type { Editor } from "../editor/main.tsx";
import { tellFailure } from "../editor/tell-failure.ts";
import { askForTrust } from "../project/load/trust.ts";
import { compileScriptFromAssets } from "../tools/scripts/compile-script.ts";
import { guardStart, nameLine } from "../tools/scripts/guard-script.ts";
import { noteOtherEdit } from "../tools/undoredo.ts";
import type { MenuEntry } from "../ui/menu-groups.tsx";
import type { AssetProps } from "./kind.ts";

export const getScriptMenu = ({ editor, path }: AssetProps): MenuEntry[][] => [
	[{ text: "Run script...", run: () => runScript(editor, path) }],
];

/** Hands the editor to the function "main" of a script of the project. */
async function runScript(editor: Editor, path: string): Promise<void> {
	const { assets } = editor.layout;
	if (!assets.projectFolder || !(await askForTrust(assets.projectFolder))) {
		return;
	}
	let compiled: string;
	try {
		compiled = await compileScriptFromAssets(path);
	} catch (error) {
		tellFailure(editor, error, "Failed to compile script: ");
		return;
	}
	try {
		await guardStart(() => {
			const script = modules.requireAnew(compiled) as { main(editor: Editor): unknown }; // the contract of these scripts
			try {
				return script.main(editor);
			} finally {
				noteChanges();
			}
		});
	} catch (error) {
		tellFailure(editor, nameLine(compiled, error), "Failed to run script: ");
	} finally {
		noteChanges();
	}
}

/** What scripts change in the scene is no step of the history, but unsaved all the same. */
const noteChanges = () => noteOtherEdit({ isFromElsewhere: true });
