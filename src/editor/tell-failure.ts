import { reasonOf } from "../tools/reason.ts";
import { toast } from "../ui/toaster.tsx";
import type { EditorWindow } from "./editor-window.ts";

/** Reports a failure that isn't visible elsewhere, in the console and as a notice. `what` is put before the reason. */
export function tellFailure(editor: EditorWindow, error: unknown, what = ""): void {
	const message = what + reasonOf(error);
	editor.layout.console.error(message);
	toast.error(message);
}
