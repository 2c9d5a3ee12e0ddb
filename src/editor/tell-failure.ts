import { reasonOf } from "../tools/reason.ts";
import { toast } from "../ui/toaster.tsx";
import type { EditorWindow } from "./editor-window.ts";

/** For failures that nothing else shows: a line in the console and a notice. `what` stands before the reason. */
export function tellFailure(editor: EditorWindow, error: unknown, what = ""): void {
	const message = what + reasonOf(error);
	editor.layout.console.error(message);
	toast.error(message);
}
