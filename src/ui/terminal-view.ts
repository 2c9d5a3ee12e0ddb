import "@xterm/xterm/css/xterm.css";
import "./terminal-view.css";
import { FitAddon } from "@xterm/addon-fit";
import { Unicode11Addon } from "@xterm/addon-unicode11";
import { WebglAddon } from "@xterm/addon-webgl";
import { type ITerminalOptions, Terminal } from "@xterm/xterm";
import { system } from "desktop-shell/page";
import { isWindows } from "../tools/os.ts";
import { getClipboardUse } from "./clipboard-keys.ts";
import { hasGpu } from "./gpu.ts";
import { getControlBesideInputMethod } from "./input-method.ts";

const settings: ITerminalOptions = {
	fontSize: 14,
	lineHeight: 1.2,
	letterSpacing: 0,
	fontWeight: "400",
	fontWeightBold: "700",
	fontFamily: "'Monaco', 'Menlo', 'Consolas', 'Courier New', monospace",
	allowTransparency: true,
	// The API for the widths of characters is experimental.
	allowProposedApi: true,
	cursorBlink: true,
	convertEol: true,
	theme: {
		background: "#0000",
		foreground: "#d4d4d4",
		selectionBackground: "rgba(255, 255, 255, 0.3)",
		selectionForeground: "#ffffff",
	},
	// By default, the emulator opens links in the editor's own browser profile. It only passes on web URLs.
	linkHandler: { activate: (_event, url) => system.openUrl(url) },
	// Escape sequences by which programs may query the window. None that change it.
	windowOptions: { getWinSizePixels: true, getCellSizePixels: true, getWinSizeChars: true },
};

/** A terminal emulator that always fills its element. `changes` adjust the settings. */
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
		/** Milliseconds for which the size must stay the same, because some programs redraw everything after each change. */
		private readonly _patience = 0,
	) {
		this._terminal = new Terminal({ ...settings, ...changes });
		this._terminal.loadAddon(this._fitting);
		// Programs expect an emoji to be two columns wide.
		this._terminal.loadAddon(new Unicode11Addon());
		this._terminal.unicode.activeVersion = "11";
		this._terminal.open(_area);
		_area.classList.add("terminal-area");
		this._terminal.attachCustomKeyEventHandler(
			(event) => !this._isForWindow(event) && this._copyByKey(event) && !this._inputControl(event),
		);
		if (hasGpu()) {
			try {
				const renderer = new WebglAddon();
				renderer.onContextLoss(() => renderer.dispose());
				this._terminal.loadAddon(renderer);
				this._renderer = renderer;
			} catch {
				// The emulator then uses its own renderer.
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

	/** Called with keys, pasted text, and answers to queries of programs. */
	onInput(listener: (text: string) => void): void {
		this._terminal.onData(listener);
	}

	/** Only called for the user's input, not for answers to programs. */
	onKey(listener: () => void): void {
		this._terminal.onKey(listener);
	}

	/** Keys that the window still handles while the terminal has the focus. The program gets all others. */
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

	/** A string, or UTF-8 without incomplete characters. */
	write(text: string | Uint8Array): void {
		this._terminal.write(text);
	}

	/** Resolves when all output so far is processed. The emulator drops output when too much is waiting. */
	hasRead(): Promise<void> {
		return Promise.race([new Promise<void>((resolve) => this._terminal.write("", resolve)), this._hasEnded]);
	}

	/** Appends after all output so far. Also resets the modes that a killed program has left. */
	clear(): void {
		this._terminal.write("", () => this._terminal.reset());
	}

	fit(): void {
		// A hidden tab has no size. Without this check, lines would be wrapped at two columns, and stay so.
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
			// The WebGL context may already be lost.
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

	/** The emulator leaves all keys of an input method to it, which makes no text of these. */
	private _inputControl(event: KeyboardEvent): boolean {
		const control = getControlBesideInputMethod(event);
		if (control) {
			event.preventDefault();
			this._terminal.input(control);
		}
		return control !== undefined;
	}

	/**
	 * Ctrl+C is for the shell. With Shift it copies, as in other terminals, where the browser would open its developer tools. Returns
	 * whether the key is for the program.
	 */
	private _copyByKey(event: KeyboardEvent): boolean {
		const use = getClipboardUse(event, isWindows(), this._terminal.hasSelection());
		if (use === "copy") {
			event.preventDefault();
			if (event.type === "keydown" && this._terminal.hasSelection()) {
				void navigator.clipboard.writeText(this._terminal.getSelection());
				if (!event.shiftKey) {
					this._terminal.clearSelection(); // the next press is for the shell
				}
			}
		}
		return use === undefined;
	}
}
