import { spawn } from "node:child_process";
import { EventEmitter } from "node:events";

export interface LoneWorkerStart {
	script: string;
	workerData: unknown;
	/** Megabytes. */
	limit: number;
}

/** Like a worker thread, but whatever it does to its memory, this process goes on. `program`: the compiled `worker-program.ts`. */
export class LoneWorker extends EventEmitter {
	private readonly _process;
	private _hasEnded = false;

	constructor(program: string, start: LoneWorkerStart) {
		super();
		this._process = spawn(process.execPath, [program], {
			serialization: "advanced",
			stdio: ["ignore", "inherit", "inherit", "ipc"],
			windowsHide: true,
		});
		this._process.send(start);
		this._process.on("message", ([event, value]: [string, unknown]) => {
			this.emit(event, value);
			if (event === "exit") {
				this.terminate();
			}
		});
		this._process.on("error", (error) => this.emit("error", error));
		this._process.on("exit", () => {
			if (!this._hasEnded) {
				this.emit("error", new Error(`The worker took more than ${start.limit} MB of memory.`));
				this.emit("exit", 1);
			}
		});
	}

	postMessage(data: unknown): void {
		this._process.send(data as object, () => {}); // it may have ended
	}

	terminate(): void {
		this._hasEnded = true;
		this._process.kill("SIGKILL");
	}
}
