import { chmodSync, copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";

/** A path or several for a file dialog; for a question whether its first button is pressed; null cancels either. */
export type DialogAnswer = string | string[] | boolean | null;

interface Expected {
	answer: DialogAnswer;
	/** Told how the dialog was asked for. */
	resolve: (question: string) => void;
}

/** Answers the system's dialogs in place of the user. Without an expectation a dialog stays open, and its page waits. */
export class SystemDialogs {
	/** First on the search path of the application. */
	readonly programs: string;
	private readonly folder: string;
	private readonly expected: Expected[] = [];
	private readonly timer: NodeJS.Timeout;

	constructor(folder: string) {
		this.folder = join(folder, "dialogs");
		this.programs = join(folder, "programs");
		mkdirSync(this.folder, { recursive: true });
		mkdirSync(this.programs, { recursive: true });
		const standIn = fileURLToPath(new URL("programs/dialog.sh", import.meta.url));
		copyFileSync(standIn, join(this.programs, "zenity"));
		chmodSync(join(this.programs, "zenity"), 0o755);
		this.timer = setInterval(() => this.answerWaiting(), 20);
	}

	get environment(): NodeJS.ProcessEnv {
		return { KORVALE_TEST_DIALOGS: this.folder, PATH: `${this.programs}:${process.env.PATH}`, XDG_CURRENT_DESKTOP: "" };
	}

	/** Answers the next dialog that opens. Resolves with its title, filters and so on once it did. */
	answerNext(answer: DialogAnswer): Promise<string> {
		return new Promise((resolve) => this.expected.push({ answer, resolve }));
	}

	/** How many dialogs stand open. */
	get open(): number {
		return this.questions().length;
	}

	private questions(): string[] {
		return existsSync(this.folder) ? readdirSync(this.folder).filter((name) => name.endsWith(".question")) : [];
	}

	private answerWaiting(): void {
		for (const file of this.questions()) {
			const next = this.expected.shift();
			if (!next) {
				return;
			}
			const path = join(this.folder, file.replace(".question", ""));
			const question = readFileSync(`${path}.question`, "utf8");
			rmSync(`${path}.question`);
			const isRefusal = next.answer === null || next.answer === false;
			const text = typeof next.answer === "string" ? next.answer : Array.isArray(next.answer) ? next.answer.join("\n") : "";
			writeFileSync(`${path}.status`, isRefusal ? "1\n" : "0\n");
			writeFileSync(`${path}.text`, text);
			renameSync(`${path}.text`, `${path}.answer`);
			next.resolve(question);
		}
	}

	end(): void {
		clearInterval(this.timer);
	}
}
