import { loopEnded } from "../../urls.ts";
import type { PageResource } from "./page.ts";

interface GuardedWindow {
	/** The page is blocked because it shows a dialog. */
	readonly isWaiting: boolean;
	command(method: string, params?: object): Promise<unknown>;
}

/** Terminates endless scripts of a page. The page stays open, with all unsaved work. */
export class LoopGuard implements PageResource {
	private readonly timer: NodeJS.Timeout;
	private isAsked = false;
	private silence = 0;

	constructor(
		private readonly window: GuardedWindow,
		/** Seconds without an answer after which the running script is terminated. */
		private readonly patience: number,
	) {
		this.timer = setInterval(() => this.look(), 1000);
		this.timer.unref();
	}

	/** Called every second. Counts calls instead of measuring the time, which also passes while the computer sleeps. */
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
			// The page runs this as soon as the script has ended. A message would arrive after the next frame, which runs the
			// script again.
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
