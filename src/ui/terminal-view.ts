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
	linkHandler: { activate: (_event, url) => system.openUrl(url) },
	// What programs may ask of the window. Nothing that changes it.
	windowOptions: { getWinSizePixels: true, getCellSizePixels: true, getWinSizeChars: true },
};

/** The emulator in an area of the page, always as large as the area. `changes` adjust the settings. */
export class TerminalView {
	private readonly _terminal: Terminal;
	private readonly _fitting = new FitAddon();
	private readonly _watching: ResizeObserver;
	private _renderer: WebglAddon | undefined;
	private _nextFit = 0;
	private _waitingFit: ReturnType<typeof setTimeout> | undefined;
	private _endReading = () => {};
	private _isForWindow = (_event: KeyboardEvent) => false;
	private readonly _hasEnded = new Promise<void>((resolve) => (this._endReading = resolve));

	constructor(
		private readonly _area: HTMLElement,
		changes: ITerminalOptions = {},
		/** Milliseconds for which the area must keep its size, for programs that draw all anew with each change. */
		private readonly _patience = 0,
	) {
		this._terminal = new Terminal({ ...settings, ...changes });
		this._terminal.loadAddon(this._fitting);
		// Programs count two columns for an emoji.
		this._terminal.loadAddon(new Unicode11Addon());
		this._terminal.unicode.activeVersion = "11";
		this._terminal.open(_area);
		_area.classList.add("terminal-area");
		this._terminal.attachCustomKeyEventHandler((event) => !this._isForWindow(event) && this._copyByKey(event));
		if (hasGpu()) {
			try {
				const renderer = new WebglAddon();
				renderer.onContextLoss(() => renderer.dispose());
				this._terminal.loadAddon(renderer);
				this._renderer = renderer;
			} catch {
				// The emulator draws by itself then.
			}
		}
		this._watching = new ResizeObserver(() => this._fitWhenSettled());
		this._watching.observe(_area);
		this._scheduleFit();
	}

	get columns(): number {
		return this._terminal.cols;
	}

	get rows(): number {
		return this._terminal.rows;
	}

	/** Keys, pasted text, and answers to what programs ask of the terminal. */
	onInput(listener: (text: string) => void): void {
		this._terminal.onData(listener);
	}

	/** Only what the user presses: answers to programs come as input, too. */
	onKey(listener: () => void): void {
		this._terminal.onKey(listener);
	}

	/** Keys that keep their meaning for the window while the terminal has the keyboard. All others are the program's. */
	leaveKeys(isForWindow: (event: KeyboardEvent) => boolean): void {
		this._isForWindow = isForWindow;
	}

	onTitle(listener: (title: string) => void): void {
		this._terminal.onTitleChange(listener);
	}

	/** As if the user had pasted it. */
	paste(text: string): void {
		this._terminal.paste(text);
	}

	focus(): void {
		this._terminal.focus();
	}

	setTheme(theme: ITerminalOptions["theme"]): void {
		this._terminal.options.theme = theme;
	}

	onResize(listener: (columns: number, rows: number) => void): void {
		this._terminal.onResize(({ cols, rows }) => listener(cols, rows));
	}

	/** Text, or UTF-8 in whole characters. */
	write(text: string | Uint8Array): void {
		this._terminal.write(text);
	}

	/** Once all that was written so far is read. The emulator loses text when too much waits. */
	hasRead(): Promise<void> {
		return Promise.race([new Promise<void>((resolve) => this._terminal.write("", resolve)), this._hasEnded]);
	}

	/** Behind all that was written so far. Also ends the modes that a killed program left behind. */
	clear(): void {
		this._terminal.write("", () => this._terminal.reset());
	}

	fit(): void {
		// A tab in the back measures nothing. Lines that were broken for two columns would stay so.
		const size = this._area.clientWidth > 0 && this._area.clientHeight > 0 ? this._fitting.proposeDimensions() : undefined;
		if (size && Number.isFinite(size.cols) && Number.isFinite(size.rows) && size.cols > 0 && size.rows > 0) {
			this._terminal.resize(size.cols, size.rows);
		}
	}

	dispose(): void {
		this._endReading();
		cancelAnimationFrame(this._nextFit);
		clearTimeout(this._waitingFit);
		this._watching.disconnect();
		try {
			this._renderer?.dispose();
		} catch {
			// Its context may be lost already.
		}
		this._terminal.dispose();
	}

	private _fitWhenSettled() {
		clearTimeout(this._waitingFit);
		if (this._patience > 0) {
			this._waitingFit = setTimeout(() => this.fit(), this._patience);
		} else {
			this._scheduleFit();
		}
	}

	private _scheduleFit() {
		cancelAnimationFrame(this._nextFit);
		this._nextFit = requestAnimationFrame(() => this.fit());
	}

	/** Ctrl+C belongs to the shell. With Shift it copies, as in other terminals; the browser would open its own tools. */
	private _copyByKey(event: KeyboardEvent): boolean {
		const isCopy = event.ctrlKey && event.shiftKey && !event.altKey && event.code === "KeyC";
		if (isCopy) {
			event.preventDefault();
			if (event.type === "keydown" && this._terminal.hasSelection()) {
				void navigator.clipboard.writeText(this._terminal.getSelection());
			}
		}
		return !isCopy;
	}
}
