import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildSync } from "esbuild";
import { expect, onTestFinished, test } from "vitest";

test("a worker that prints something answers even if the terminal of the application is gone", async () => {
	const folder = mkdtempSync(join(tmpdir(), "worker-"));
	onTestFinished(() => rmSync(folder, { recursive: true }));
	const script = join(folder, "talkative.mjs");
	const answer = 'import { parentPort } from "node:worker_threads"; setTimeout(() => parentPort.postMessage("done"), 100);';
	writeFileSync(script, `${answer} console.log("Hello");`);
	const outfile = join(folder, "worker.cjs");
	buildSync({ entryPoints: [join(import.meta.dirname, "worker-program.ts")], outfile, bundle: true, platform: "node" });
	const program = spawn(process.execPath, [outfile], { stdio: ["ignore", "pipe", "ignore", "ipc"] });
	onTestFinished(() => void program.kill());
	program.stdout!.destroy();
	program.send({ script, workerData: null, limit: 100 });
	const [message] = await Promise.race([once(program, "message"), once(program, "exit")]);
	expect(message).toEqual(["message", "done"]);
});
