import { isDomTextInputFocused } from "../../tools/dom.ts";
import { reasonOf } from "../../tools/reason.ts";
import { toast } from "../../ui/toaster.tsx";
import type { WindowCommand } from "./commands.ts";

/** How a window copies and removes the selected items. The clipboard stores them as text. */
export interface CopiedSelection {
	canCopy(): boolean;
	copy(): string;
	remove(): void;
	/** False if the text contains nothing of this kind. */
	paste(text: string): boolean;
}

export function getClipboardCommands(selection: CopiedSelection): WindowCommand[] {
	const isEnabled = () => selection.canCopy();
	const paste = async () => {
		try {
			selection.paste(await navigator.clipboard.readText());
		} catch (error) {
			toast.error("The clipboard can't be read", { description: reasonOf(error) });
		}
	};
	return [
		{ text: "Cut", keys: "CommandOrControl+X", isEvent: true, isEnabled, run: () => document.execCommand("cut") },
		{ text: "Copy", keys: "CommandOrControl+C", isEvent: true, isEnabled, run: () => document.execCommand("copy") },
		{ text: "Paste", keys: "CommandOrControl+V", isEvent: true, run: paste },
	];
}

/** The browser knows the keys and asks for what they copy. Returns a function to stop. */
export function listenToClipboard(selection: CopiedSelection): () => void {
	const listening = new AbortController();
	const take = (event: ClipboardEvent) => {
		if (isDomTextInputFocused() || !selection.canCopy()) {
			return false;
		}
		event.clipboardData?.setData("text/plain", selection.copy());
		event.preventDefault();
		return true;
	};
	document.addEventListener("copy", take, listening);
	document.addEventListener("cut", (event) => take(event) && selection.remove(), listening);
	document.addEventListener(
		"paste",
		(event) => {
			if (!isDomTextInputFocused() && selection.paste(event.clipboardData?.getData("text/plain") ?? "")) {
				event.preventDefault();
			}
		},
		listening,
	);
	return () => listening.abort();
}
