import { setTimeout as sleep } from "node:timers/promises";
import type { Page, PageResource } from "../windows/page.ts";
import type { TerminalProcess } from "./plain-terminal.ts";

/** Milliseconds: half a frame. */
const pause = 8;
const maxInLink = 32 * 1024;
const worthFetching = 2 * 1024 * 1024;
const maxWaiting = 6 * 1024 * 1024;

/**
 * Sends the output of a program to its page. Short output is sent at once, so that typed text appears immediately. Developer
 * tools, and the loop guard of untrusted projects, get copies of everything that is sent by the link, so the page fetches longer
 * output as fast as it can process it.
 */
export class TerminalOutput implements PageResource {
	private text = "";
	private isFetched = false;
	private lastSent = 0;
	private exitCode: number | undefined;

	constructor(
		private readonly page: Page,
		private readonly id: string,
		private readonly program: TerminalProcess,
	) {
		program.onData((text) => this.add(text));
	}

	/** Everything has been fetched. From now on, output is sent again. */
	async read(): Promise<Uint8Array> {
		// Each answer has a cost for the page, however short it is: a few long ones are processed faster than many short ones.
		for (let waited = 0; waited < 6 * pause && this.text.length < worthFetching && this.exitCode === undefined; waited += pause) {
			await sleep(pause);
		}
		const text = Buffer.from(this.text);
		this.text = "";
		this.isFetched = text.length > 0;
		this.program.resume();
		this.tellExit();
		return text;
	}

	/** The page is only told once it has the whole output. */
	hasExited(code: number): void {
		this.send();
		this.exitCode = code;
		this.tellExit();
	}

	end(): void {
		this.text = "";
	}

	private add(text: string) {
		if (!this.text && !this.isFetched) {
			// Long output arrives in thousands of pieces, each of which has a cost for the page.
			const rest = this.lastSent + pause - performance.now();
			rest > 0 ? setTimeout(() => this.send(), rest) : setImmediate(() => this.send());
		}
		this.text += text;
		if (this.text.length > maxWaiting) {
			this.program.pause();
		}
	}

	private send() {
		if (!this.text || this.isFetched) {
			return;
		}
		this.lastSent = performance.now();
		if (this.text.length > maxInLink || this.page.backlog > maxInLink) {
			this.isFetched = true;
			this.page.tell("terminals.more", this.id);
		} else {
			this.page.tell("terminals.data", this.id, this.text);
			this.text = "";
		}
	}

	private tellExit() {
		if (this.exitCode !== undefined && !this.isFetched) {
			this.page.release(TerminalOutput, this.id);
			this.page.tell("terminals.exit", this.id, this.exitCode);
		}
	}
}
