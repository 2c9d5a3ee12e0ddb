// `npm run bench [-- name …]`: runs the benchmarks (bench/*.bench.mjs) and prints one line for each result: name, ratio to a
// reference that was measured in the same run, limit, "ok" or "over".
import { existsSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { installMissing } from "./install.mjs";

await installMissing();
const wanted = process.argv.slice(2);
const files = existsSync("bench") ? readdirSync("bench").filter((file) => file.endsWith(".bench.mjs")) : [];
for (const file of files.sort()) {
	const name = file.replace(".bench.mjs", "");
	if (wanted.length > 0 && !wanted.some((text) => name.includes(text))) {
		continue;
	}
	const { default: bench } = await import(pathToFileURL(join(process.cwd(), "bench", file)).href);
	try {
		await bench((figure, ratio, limit) =>
			console.log(`${name}: ${figure}  ${ratio.toFixed(2)}  limit ${limit}  ${ratio <= limit ? "ok" : "over"}`),
		);
	} catch (error) {
		console.log(`${name}: failed: ${error instanceof Error ? error.message : error}`);
	}
}
process.exit(0);
