import { nameOfKey } from "desktop-shell/page";
import { isDarwin } from "./os.ts";

export interface Keys {
	/** "CommandOrControl+S", "Delete". "Command+M" is a key on macOS only. */
	keys?: string;
	/** Where macOS has other keys than the rest. Elsewhere they do the same, too, but no menu shows them. */
	macKeys?: string;
}

const keysOf = ({ keys, macKeys }: Keys) => (isDarwin() ? (macKeys ?? keys) : keys);

/** "+" and "=" are one key on some keyboards and two on others. French ones have digits only with Shift. */
function nameOfSign(event: KeyboardEvent): string {
	const name = nameOfKey(event);
	const digit = /^Digit(\d)$/.exec(event.code)?.[1];
	return name === "+" ? "=" : digit && !/^[\d=-]$/.test(name) ? digit : name;
}

/** Whether exactly these keys are pressed. */
export function arePressed(keys: Keys, event: KeyboardEvent): boolean {
	const { ctrlKey, metaKey, altKey, shiftKey } = event;
	const [command, other] = isDarwin() ? [metaKey, ctrlKey] : [ctrlKey, metaKey];
	const name = nameOfSign(event);
	// The key that Macs call "delete".
	const key = isDarwin() && name === "BACKSPACE" ? "DELETE" : name;
	const pressed = [command && "CommandOrControl", altKey && "Alt", shiftKey && event.key !== "+" && "Shift", key].filter(Boolean).join("+");
	return !other && [keysOf(keys), keys.macKeys].some((text) => text?.toUpperCase() === pressed.toUpperCase());
}

const arrows = { Left: "←", Right: "→", Up: "↑", Down: "↓" };

/** As menus show them: "CTRL+S". */
export const describeKeys = (keys: Keys): string | undefined =>
	keysOf(keys)
		?.replace(/CommandOrControl|Command/, isDarwin() ? "⌘" : "CTRL")
		.replace(/Arrow(\w+)/, (_, side: keyof typeof arrows) => arrows[side])
		.replace("Delete", "DEL")
		.replace("Escape", "ESC")
		.toUpperCase();
