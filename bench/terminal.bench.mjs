// A long text through the terminal tab, against the terminal library alone in a bare page.
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { build } from "esbuild";
import { buildApplication } from "../scripts/build.mjs";
import { openEditor } from "./application/open-editor.mjs";

const size = 20_000_000;
const rounds = 3;

/** As tools print it: lines of all lengths, some coloured. */
function makeText() {
	const line = (index) => `${index % 7 === 0 ? "\x1b[32mok\x1b[39m " : ""}${index} ${"built assets/wood.png ".repeat(index % 9)}\n`;
	const page = Array.from({ length: 10_000 }, (_, index) => line(index)).join("");
	return page.repeat(Math.ceil(size / page.length)).slice(0, size);
}

/** A page that holds nothing but the library, as large as the tab's terminal. */
async function openBarePage(context, { columns, rows }) {
	const { outputFiles } = await build({
		stdin: {
			contents: `export { Terminal } from "@xterm/xterm";`,
			resolveDir: process.cwd(),
		},
		bundle: true,
		write: false,
		format: "iife",
		globalName: "library",
	});
	const page = await context.newPage();
	await page.setContent(`<div id="area"></div>`);
	await page.addStyleTag({ path: "node_modules/@xterm/xterm/css/xterm.css" });
	await page.addScriptTag({ content: outputFiles[0].text });
	await page.evaluate(
		([cols, rows]) => {
			const { Terminal } = globalThis.library;
			globalThis.terminal = new Terminal({ cols, rows, convertEol: true });
			globalThis.terminal.open(document.getElementById("area"));
		},
		[columns, rows],
	);
	return page;
}

async function waitForFile(path) {
	while (!existsSync(path)) {
		await setTimeout(5);
	}
}

export default async function benchTerminal(report) {
	const folder = mkdtempSync(join(tmpdir(), "korvale-terminal-"));
	const application = await buildApplication();
	const project = join(folder, "project");
	mkdirSync(project);
	writeFileSync(join(project, "project.kvleditor"), '{ "packageManager": "npm" }');
	const text = makeText();
	writeFileSync(join(folder, "text"), text);
	// The terminal answers where its cursor is once it has read all that came before the question.
	writeFileSync(join(folder, "show"), `cat "$1"; printf '\\033[6n'; read -rsd R answer; touch "$2"\n`);
	const { page, end } = await openEditor(application, folder, { SHELL: "/bin/bash" });
	try {
		await page.getByRole("button", { name: "Trust project" }).click();
		// The project's packages are there.
		await page.waitForFunction(() => !document.querySelector("button:has(.lucide-play)")?.disabled, undefined, { timeout: 300_000 });
		await page.getByText("Terminal", { exact: true }).first().click();
		await page.getByTestId("terminal").locator("textarea").focus();
		const run = async (line, file) => {
			const start = performance.now();
			await page.keyboard.insertText(line);
			await page.keyboard.press("Enter");
			await waitForFile(file);
			return performance.now() - start;
		};
		const sizeFile = join(folder, "size");
		await run(`stty size > ${sizeFile}.part; mv ${sizeFile}.part ${sizeFile}`, sizeFile);
		const [rows, columns] = readFileSync(sizeFile, "utf8").split(" ").map(Number);
		const bare = await openBarePage(page.context(), { columns, rows });
		let [best, alone] = [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY];
		for (let round = 0; round < rounds; round++) {
			alone = Math.min(
				alone,
				await bare.evaluate(async (text) => {
					const start = performance.now();
					await new Promise((resolve) => globalThis.terminal.write(text, resolve));
					return performance.now() - start;
				}, text),
			);
			await page.bringToFront();
			best = Math.min(best, await run(`. ${folder}/show ${folder}/text ${folder}/shown${round}`, join(folder, `shown${round}`)));
		}
		if (process.env.KORVALE_BENCH_DETAILS) console.log({ rows, columns, best, alone });
		report("20 MB of text through the terminal tab, of the library alone", best / alone, 3);
	} finally {
		await end();
		rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 });
	}
}
