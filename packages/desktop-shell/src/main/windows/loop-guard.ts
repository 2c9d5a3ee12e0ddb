import { loopEnded } from "../../urls.ts";
import type { PageResource } from "./page.ts";

interface GuardedWindow {
	/** The page is blocked, but by a dialog for its user. */
	readonly isWaiting: boolean;
	command(method: string, params?: object): Promise<unknown>;
}

/** Ends scripts of a page that would go on for ever. The page stays, with all that its user has not saved. */
export class LoopGuard implements PageResource {
	private readonly timer: NodeJS.Timeout;
	private isAsked = false;
	private silence = 0;

	constructor(
		private readonly window: GuardedWindow,
		/** After so many seconds without an answer the page will never give one. */
		private readonly patience: number,
	) {
		this.timer = setInterval(() => this.look(), 1000);
		this.timer.unref();
	}

	/** Counts its looks instead of the time: while the computer slept, nobody was silent. */
	private look(): void {
		if (!this.isAsked) {
			void this.ask();
			return;
		}
		this.silence = this.window.isWaiting ? 0 : this.silence + 1;
		if (this.silence >= this.patience) {
			void this.window.command("Runtime.terminateExecution");
		}
		if (this.silence === this.patience) {
			// Waits in the page for the end of the script. A message would come after the next frame, for which the script runs again.
			void this.window.command("Runtime.evaluate", { expression: `self.${loopEnded}?.()` });
		}
	}

	private async ask(): Promise<void> {
		this.isAsked = true;
		await this.window.command("Runtime.evaluate", { expression: "0" });
		this.isAsked = false;
		this.silence = 0;
	}

	end(): void {
		clearInterval(this.timer);
	}
}
