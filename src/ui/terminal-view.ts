import "@xterm/xterm/css/xterm.css";
import "./terminal-view.css";
import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebglAddon } from "@xterm/addon-webgl";
import { type ITerminalOptions, Terminal } from "@xterm/xterm";
import { system } from "desktop-shell/page";
import { clearTimeout, setTimeout } from "../tools/load-time-timers.ts";
import { hasGpu } from "./gpu.ts";

const settings: ITerminalOptions = {
	fontSize: 14,
	lineHeight: 1.2,
	letterSpacing: 0,
	fontWeight: "400",
	fontWeightBold: "700",
	fontFamily: "'Monaco', 'Menlo', 'Consolas', 'Courier New', monospace",
	allowTransparency: true,
	// The widths of characters count as one.
	allowProposedApi: true,
	cursorBlink: true,
	convertEol: true,
	theme: {
		background: "#0000",
		foreground: "#d4d4d4",
		selectionBackground: "rgba(255, 255, 255, 0.3)",
		selectionForeground: "#ffffff",
	},
	// By itself the emulator opens a link in the editor's own profile. It passes on web URLs only.
	linkHandler: { activate: (_event, address) => system.openUrl(address) },
	// What programs may ask of the window. Nothing that changes it.
	windowOptions: { getWinSizePixels: true, getCellSizePixels: true, getWinSizeChars: true },
};

/** The emulator in an area of the page, always as large as the area. `changes` adjust the settings. */
export class TerminalView {
	private readonly terminal: Terminal;
	private readonly fitting = new FitAddon();
	private readonly watching: ResizeObserver;
	private renderer: WebglAddon | undefined;
	private nextFit = 0;
	private waitingFit: ReturnType<typeof setTimeout> | undefined;
	private endReading = () => {};
	private isForWindow = (_event: KeyboardEvent) => false;
	private readonly hasEnded = new Promise<void>((resolve) => (this.endReading = resolve));

	constructor(
		private readonly area: HTMLElement,
		changes: ITerminalOptions = {},
		/** Milliseconds for which the area must keep its size, for programs that draw all anew with each change. */
		private readonly patience = 0,
	) {
		this.terminal = new Terminal({ ...settings, ...changes });
		this.terminal.loadAddon(this.fitting);
		// Programs count two columns for an emoji.
		this.terminal.loadAddon(new Unicode11Addon());
		this.terminal.unicode.activeVersion = "11";
		this.terminal.open(area);
		area.classList.add("terminal-area");
		this.terminal.attachCustomKeyEventHandler((event) => !this.isForWindow(event) && this.copyByKey(event));
		if (hasGpu()) {
			try {
				const renderer = new WebglAddon();
				renderer.onContextLoss(() => renderer.dispose());
				this.terminal.loadAddon(renderer);
				this.renderer = renderer;
			} catch {
				// The emulator draws by itself then.
			}
		}
		this.watching = new ResizeObserver(() => this.fitWhenSettled());
		this.watching.observe(area);
		this.scheduleFit();
	}

	get columns(): number {
		return this.terminal.cols;
	}

	get rows(): number {
		return this.terminal.rows;
	}

	/** Keys, pasted text, and answers to what programs ask of the terminal. */
	onInput(listener: (text: string) => void): void {
		this.terminal.onData(listener);
	}

	/** Only what the user presses: answers to programs come as input, too. */
	onKey(listener: () => void): void {
		this.terminal.onKey(listener);
	}

	/** Keys that keep their meaning for the window while the terminal has the keyboard. All others are the program's. */
	leaveKeys(isForWindow: (event: KeyboardEvent) => boolean): void {
		this.isForWindow = isForWindow;
	}

	onTitle(listener: (title: string) => void): void {
		this.terminal.onTitleChange(listener);
	}

	/** As if the user had pasted it. */
	paste(text: string): void {
		this.terminal.paste(text);
	}

	focus(): void {
		this.terminal.focus();
	}

	setTheme(theme: ITerminalOptions["theme"]): void {
		this.terminal.options.theme = theme;
	}

	onResize(listener: (columns: number, rows: number) => void): void {
		this.terminal.onResize(({ cols, rows }) => listener(cols, rows));
	}

	/** Text, or UTF-8 in whole characters. */
	write(text: string | Uint8Array): void {
		this.terminal.write(text);
	}

	/** Once all that was written so far is read. The emulator loses text when too much waits. */
	hasRead(): Promise<void> {
		return Promise.race([new Promise<void>((resolve) => this.terminal.write("", resolve)), this.hasEnded]);
	}

	/** Behind all that was written so far. Also ends the modes that a killed program left behind. */
	clear(): void {
		this.terminal.write("", () => this.terminal.reset());
	}

	fit(): void {
		// A tab in the back measures nothing. Lines that were broken for two columns would stay so.
		const size = this.area.clientWidth > 0 && this.area.clientHeight > 0 ? this.fitting.proposeDimensions() : undefined;
		if (size && Number.isFinite(size.cols) && Number.isFinite(size.rows) && size.cols > 0 && size.rows > 0) {
			this.terminal.resize(size.cols, size.rows);
		}
	}

	dispose(): void {
		this.endReading();
		cancelAnimationFrame(this.nextFit);
		clearTimeout(this.waitingFit);
		this.watching.disconnect();
		try {
			this.renderer?.dispose();
		} catch {
			// Its context may be lost already.
		}
		this.terminal.dispose();
	}

	private fitWhenSettled() {
		clearTimeout(this.waitingFit);
		if (this.patience > 0) {
			this.waitingFit = setTimeout(() => this.fit(), this.patience);
		} else {
			this.scheduleFit();
		}
	}

	private scheduleFit() {
		cancelAnimationFrame(this.nextFit);
		this.nextFit = requestAnimationFrame(() => this.fit());
	}

	/** Ctrl+C belongs to the shell. With Shift it copies, as in other terminals; the browser would open its own tools. */
	private copyByKey(event: KeyboardEvent): boolean {
		const isCopy = event.ctrlKey && event.shiftKey && !event.altKey && event.code === "KeyC";
		if (isCopy) {
			event.preventDefault();
			if (event.type === "keydown" && this.terminal.hasSelection()) {
				void navigator.clipboard.writeText(this.terminal.getSelection());
			}
		}
		return !isCopy;
	}
}
