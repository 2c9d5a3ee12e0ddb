import { loopEnded } from "../../urls.ts";
import type { PageResource } from "./page.ts";

interface GuardedWindow {
	/** The page is blocked because it shows a dialog. */
	readonly isWaiting: boolean;
	command(method: string, params?: object): Promise<unknown>;
}

/** Looks at the page in a second. A script can fill the memory within two. */
const beats = 4;
/** Beyond this share of what a page may use, the browser is about to end it, with all unsaved work. */
const fullHeap = 0.75;

/** Terminates endless scripts of a page, also when they fill its memory before. The page stays open, with all unsaved work. */
export class LoopGuard implements PageResource {
	private readonly timer: NodeJS.Timeout;
	private isAsked = false;
	/** In beats. */
	private silence = 0;
	private heapLimit = Number.POSITIVE_INFINITY;
	private isTerminated = false;

	constructor(
		private readonly window: GuardedWindow,
		/** Seconds without an answer after which the running script is terminated. */
		private readonly patience: number,
	) {
		void window.command("Performance.enable");
		this.timer = setInterval(() => this.look(), 1000 / beats);
		this.timer.unref();
	}

	/** Counts calls instead of measuring the time, which also passes while the computer sleeps. */
	private look(): void {
		if (!this.isAsked) {
			void this.ask();
			return;
		}
		this.silence = this.window.isWaiting ? 0 : this.silence + 1;
		if (this.silence >= this.patience * beats) {
			this.terminate();
		} else if (this.silence > 0) {
			void this.lookAtMemory();
		}
	}

	/** The browser answers this in the midst of a script. */
	private async lookAtMemory(): Promise<void> {
		const answer = await this.window.command("Performance.getMetrics");
		const { metrics } = (answer ?? { metrics: [] }) as { metrics: { name: string; value: number }[] };
		const used = metrics.find(({ name }) => name === "JSHeapUsedSize")?.value ?? 0;
		if (this.silence > 0 && used > this.heapLimit * fullHeap) {
			this.terminate();
		}
	}

	private terminate(): void {
		// It may take a while, and the browser refuses a second request.
		if (this.isTerminated) {
			return;
		}
		this.isTerminated = true;
		void this.window.command("Runtime.terminateExecution");
		// The page runs this as soon as the script has ended. A message would arrive after the next frame, which runs the script again.
		void this.window.command("Runtime.evaluate", { expression: `self.${loopEnded}?.()` });
	}

	private async ask(): Promise<void> {
		this.isAsked = true;
		const answer = await this.window.command("Runtime.evaluate", { expression: "performance.memory?.jsHeapSizeLimit" });
		this.heapLimit = (answer as { result?: { value?: number } } | undefined)?.result?.value ?? this.heapLimit;
		this.isAsked = this.isTerminated = false;
		this.silence = 0;
	}

	end(): void {
		clearInterval(this.timer);
		void this.window.command("Performance.disable");
	}
}
