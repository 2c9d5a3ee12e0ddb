import { system } from "desktop-shell/page";
import { Trash2 } from "lucide-react";
import { Component, createRef, PureComponent, type ReactNode } from "react";
import { UniqueNumber } from "../../../tools/tools.ts";
import { Button } from "../../../ui/button.tsx";
import { ContextMenu, ContextMenuContent, ContextMenuItem, ContextMenuTrigger } from "../../../ui/context-menu.tsx";
import { readElementText } from "../../../ui/element-text.ts";
import { PanelToolbar } from "../../../ui/panel-toolbar.tsx";
import { formatConsoleArgument } from "../../console-text.ts";
import type { Editor } from "../../main.tsx";
import { ConsoleProgress, EditorConsoleProgressLogComponent } from "./progress.tsx";

export type ConsoleLevel = "log" | "warn" | "error";

/** One recorded message, as agents' tools return it. */
export interface ConsoleEntry {
	level: ConsoleLevel;
	/** Milliseconds since 1970. */
	time: number;
	id: number;
	message: string;
}

interface ConsoleRow {
	key: number;
	level: ConsoleLevel;
	message: ReactNode;
}

/** Displayed rows and recorded messages are separate: "Clear" only removes the rows. */
const maximumCount = 1000;

const levelClasses: Record<ConsoleLevel, string> = {
	log: "",
	warn: "text-orange",
	error: "text-danger",
};

const describeSize = ({ clientWidth, clientHeight }: Element): string => `${clientWidth} × ${clientHeight}`;

function appendLimited<T>(list: T[], item: T): T[] {
	return [...(list.length >= maximumCount ? list.slice(list.length - maximumCount + 1) : list), item];
}

/**
 * Each row is only rendered once, since a game may log in every frame below a thousand other lines. Scripts and plug-ins may log
 * values that can't be rendered, such as an object of the scene: then only that row falls back to plain text.
 */
class ConsoleLine extends PureComponent<{ row: ConsoleRow; onMenu(row: HTMLElement): void }, { isText: boolean }> {
	override state = { isText: false };

	static getDerivedStateFromError() {
		return { isText: true };
	}

	override render() {
		const { row, onMenu } = this.props;
		const { level, message } = row;
		return (
			<div
				className={`whitespace-pre-wrap break-words px-3 py-px hover:bg-accent/50 ${levelClasses[level]}`}
				onContextMenu={(event) => onMenu(event.currentTarget)}
			>
				{this.state.isText ? readElementText(message) || formatConsoleArgument(message) : message}
			</div>
		);
	}
}

/** The panel in which every operation reports its progress and failures. */
export class EditorConsole extends Component<{ editor: Editor }, { rows: ConsoleRow[] }> {
	override state = { rows: [] as ConsoleRow[] };

	/** The id that the next entry will get. */
	nextEntryId = 0;

	private _entries: ConsoleEntry[] = [];
	/** The rows to show; the state is updated with the next render. */
	private _rows: ConsoleRow[] = [];
	private _mounted = false;
	/** What the open menu copies. */
	private _menuText = "";
	private readonly _view = createRef<HTMLDivElement>();
	/** The newest line is visible, so the next one must be scrolled into view, too. */
	private _isAtEnd = true;
	/** The newest line is out of view until the user has left the panel, or scrolls. */
	private _isWaiting = false;
	/** The panel's size when it last followed the newest line. */
	private _size = "";
	/** A hidden tab can't be scrolled: this happens when the panel is shown again. */
	private readonly _sizes = new ResizeObserver(() => this._follow());

	log(message: ReactNode): void {
		this._add("log", message);
	}

	warn(message: ReactNode): void {
		this._add("warn", message);
	}

	error(message: ReactNode): void {
		this._add("error", message);
	}

	/** Adds a progress line. Resolves with its handle once it is displayed, or at once without a panel, since jobs wait for it. */
	async progress(message: ReactNode): Promise<ConsoleProgress> {
		const progress = new ConsoleProgress(message);
		const line = <EditorConsoleProgressLogComponent progress={progress} />;
		await new Promise<void>((resolve) => this._add("log", line, resolve, () => readElementText(progress.state.message)));
		return progress;
	}

	getEntriesSince(id: number): ConsoleEntry[] {
		return this._entries.filter((entry) => entry.id >= id);
	}

	override componentDidMount() {
		this._mounted = true;
		this.setState({ rows: this._rows });
		this._sizes.observe(this._view.current!);
	}

	override componentWillUnmount() {
		this._mounted = false;
		this._sizes.disconnect();
	}

	override render() {
		return (
			<div
				ref={this._view}
				className="flex h-full w-full flex-col overflow-auto"
				onScroll={this._noteScrolling}
				onWheel={() => {
					this._isWaiting = false;
				}}
				onPointerLeave={() => this._isWaiting && this._follow()}
			>
				<PanelToolbar aria-label="Console" className="sticky top-0 z-10 bg-card">
					<Button variant="ghost" size="sm" onClick={() => this._clear()}>
						<Trash2 /> Clear
					</Button>
				</PanelToolbar>
				{/* All rows share one menu: a thousand menus would slow down each message. */}
				<ContextMenu>
					<ContextMenuTrigger asChild>
						<div
							data-testid="console"
							className="flex-1 select-text py-1 font-mono text-xs"
							// Beside the rows there is nothing to copy.
							onContextMenu={(event) => event.target === event.currentTarget && event.preventDefault()}
						>
							{this.state.rows.map((row) => (
								<ConsoleLine key={row.key} row={row} onMenu={this._rememberText} />
							))}
						</div>
					</ContextMenuTrigger>
					<ContextMenuContent>
						<ContextMenuItem onClick={() => void system.writeClipboard(this._menuText)}>Copy</ContextMenuItem>
					</ContextMenuContent>
				</ContextMenu>
			</div>
		);
	}

	/** That of the row, or what is selected if that begins or ends in other rows. Macs select a word by a right click. */
	private readonly _rememberText = (row: HTMLElement) => {
		const selection = getSelection()!; // only frames that aren't shown have none
		const isLonger = selection.containsNode(row, true) && !(row.contains(selection.anchorNode) && row.contains(selection.focusNode));
		this._menuText = isLonger ? selection.toString() : row.textContent;
	};

	/** Text that the user selects, or has selected and points at, must not run away. The panel itself is pressed to scroll it. */
	private get _isRead(): boolean {
		const view = this._view.current!; // asked while it is shown
		const selection = getSelection()!;
		return (
			view.querySelector(":active") !== null ||
			(view.matches(":hover") && selection.type === "Range" && view.contains(selection.anchorNode))
		);
	}

	/** `readProgress`: the current text of a line that is still changing. */
	private _add(level: ConsoleLevel, message: ReactNode, onShown?: () => void, readProgress?: () => string) {
		const text = readElementText(message);
		const entry = {
			...{ level, time: Date.now(), id: this.nextEntryId++ },
			get message() {
				return readProgress?.() ?? text;
			},
		};
		this._entries = appendLimited(this._entries, entry);
		this._rows = appendLimited(this._rows, { key: UniqueNumber.Get(), level, message });
		if (!this._mounted) {
			onShown?.();
			return;
		}
		this._noteScrolling();
		this.setState({ rows: this._rows }, () => {
			this._follow();
			onShown?.();
		});
	}

	private readonly _noteScrolling = () => {
		const view = this._view.current;
		// In a panel that has just become smaller, the newest line is out of view, but nobody has scrolled away from it.
		if (view && !this._isWaiting && view.clientHeight > 0 && describeSize(view) === this._size) {
			this._isAtEnd = view.scrollTop >= view.scrollHeight - view.clientHeight - 10;
		}
	};

	private _follow() {
		const view = this._view.current;
		if (!view) {
			return;
		}
		this._size = describeSize(view);
		this._isWaiting = this._isAtEnd && this._isRead;
		if (this._isAtEnd && !this._isWaiting) {
			view.scrollTop = view.scrollHeight;
		}
	}

	private _clear() {
		this._rows = [];
		this.setState({ rows: this._rows });
	}
}
