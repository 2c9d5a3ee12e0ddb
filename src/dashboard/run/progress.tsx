/*
 * Shows a project's name and latest message while it starts, and keeps the output of its process
 * for whoever wants to look. Each piece of text is stored and, if a terminal is showing, written
 * there too. A terminal exists only while the hover card is open: it first replays the stored text
 * and then passes its size on to the process.
 */
import { Info } from "lucide-react";
import { Component, type ReactNode } from "react";
import type { NodePtyInstance } from "../../tools/node-pty.ts";
import { HoverCard, HoverCardContent, HoverCardTrigger } from "../../ui/hover-card.tsx";
import { SpinnerUIComponent } from "../../ui/spinner.tsx";
import type { TerminalView } from "../../ui/terminal-view.ts";

/** The notice of a project that is being started. Its icon opens the output of the programs. */
export class DashboardProgressComponent extends Component<{ name: string }, { message: string }> {
	override state = { message: "" };

	/**
	 * Keeps the whole output, since each opening of the card starts with an empty terminal.
	 */
	private readonly _terminalData: string[] = [];
	private _process: NodePtyInstance | null = null;
	private _terminal: TerminalView | null = null;
	private _area: HTMLElement | null = null;

	setProcess(process: NodePtyInstance): void {
		this._process = process;
		process.onGetDataObservable.add((text) => {
			this._terminalData.push(text);
			this._terminal?.write(text);
		});
		// The card may have been opened before there was a process, and its terminal's size is
		// then still to be passed on.
		this._fitProcess();
	}

	override componentWillUnmount(): void {
		this._terminal?.dispose();
	}

	override render(): ReactNode {
		return (
			<div className="flex w-72 items-center gap-3">
				<SpinnerUIComponent width={20} color="var(--ring)" secondaryColor="var(--input)" />
				<div className="min-w-0 flex-1">
					<div className="truncate font-medium">{this.props.name}</div>
					<div className="text-muted-foreground">{this.state.message}</div>
				</div>
				<HoverCard openDelay={0}>
					<HoverCardTrigger asChild>
						<button type="button" aria-label="Output" className="grid size-8 shrink-0 place-content-center rounded-md hover:bg-accent">
							<Info className="size-4" />
						</button>
					</HoverCardTrigger>
					<HoverCardContent side="top" align="end" collisionPadding={8} className="dark w-auto bg-card p-2">
						<div ref={this._setArea} data-testid="output" className="h-80 w-[720px] overflow-hidden" />
					</HoverCardContent>
				</HoverCard>
			</div>
		);
	}

	/**
	 * A field and not an inline function: React calls a changed ref again at each render, so every
	 * new message would throw the terminal away and build another.
	 */
	private readonly _setArea = (area: HTMLElement | null) => {
		this._area = area;
		this._terminal?.dispose();
		this._terminal = null;
		if (area) {
			void this._showOutput(area);
		}
	};

	private async _showOutput(area: HTMLElement) {
		const { TerminalView } = await import("../../ui/terminal-view.ts");
		// The card can close, or open again with a new element, while the import is loading. Only
		// the current element may get a terminal.
		if (this._area !== area) {
			return;
		}
		this._terminal = new TerminalView(area, { fontSize: 12, lineHeight: 1, fontWeightBold: "600", cursorBlink: false });
		// Has to be registered before `fit`, so that the size which results from it reaches the
		// process.
		this._terminal.onResize(() => this._fitProcess());
		this._terminal.fit();
		// Nothing is awaited since the terminal was created, so no text can arrive in between and
		// be written twice.
		this._terminal.write(this._terminalData.join(""));
	}

	private _fitProcess() {
		if (this._terminal) {
			this._process?.resize(this._terminal.columns, this._terminal.rows);
		}
	}
}
