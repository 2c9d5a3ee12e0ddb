/*
 * Feeds printed text to a `ServerOutput` and checks what it finds: the address, whether the server
 * is ready or has a window, and the last telling lines. One instance reads all pieces of a case,
 * so state has to carry over from piece to piece.
 */
import { expect, test } from "vitest";
import { ServerOutput } from "./server-output.ts";

const read = (...pieces: string[]) => {
	const output = new ServerOutput();
	for (const piece of pieces) {
		output.read(piece);
	}
	return output;
};

// The address comes without the single "/" after its port, so all cases give the same.
test.each([
	["plain", ["Local: http://localhost:5173/\n"]],
	["coloured", ["\u001b[36mhttp://localhost:\u001b[1m5173\u001b[22m/\u001b[39m\n"]],
	["in pieces", ["  http://loc", "alhost:51", "73", "/\r\n"]],
	["in a sentence", ["Listening on http://localhost:5173."]],
	["before much else", [`http://localhost:5173/${"\n".repeat(9000)}`]],
	["a colour in pieces", ["http://localhost:\u001b[", "1m5173\u001b[2", "2m/\n"]],
])("an address is found: %s", (_name, pieces) => {
	expect(read(...pieces).url).toBe("http://localhost:5173");
});

test.each(["https://localhost:5173", "http://localhost:3000/games/first/"])("an address is found whole: %s", (address) => {
	expect(read(` ${address.slice(0, -3)}`, `${address.slice(-3)}\n`).url).toBe(address);
});

test("other addresses are left alone, and a server is ready in any case of letters", () => {
	expect(read("ftp://localhost:1234/ http://127.0.0.1:5173/ http://localhost:51").url).toBeUndefined();
	expect(read("already").isReady).toBe(false);
	expect(read("VITE \u001b[32mrea", "dy\u001b[39m in 300 ms").isReady).toBe(true);
	expect(read("  The game has its", " own window.\n").hasWindow).toBe(true);
	expect(read("one\n\ntwo\r\n").lastLines).toBe("one\ntwo");
	expect(read("npm error disk full\nnpm notice\nnpm notice New version!\n").lastLines).toBe("npm error disk full");
	// A carriage return or a jump to the first column starts the line again, and only what was
	// written last counts.
	expect(read("5 of 9\r6 of 9\r\n[##-]\u001b[2K\u001b[1G[###]\u001b[2K\u001b[1Gno space left\n").lastLines).toBe("6 of 9\nno space left");
	// Eleven lines, kept whole: the limit of five holds only where npm names no error code.
	const refusal = ["npm error code ERESOLVE", "npm error Could not resolve swr", ...Array(9).fill("npm error Fix it, or retry")].join("\n");
	expect(read(`added 3 packages\n${refusal}\n`).lastLines).toBe(refusal);
	// Positions are dropped before the last five lines are taken; otherwise they would push out
	// the reason.
	const trace = "    at async start (cli.js:751:9)\n".repeat(5);
	expect(read(`Error: the project runs already\n${trace}    at async run (cli.js:9:1) {\n  plugin: 'lock'\n}\n`).lastLines).toBe(
		"Error: the project runs already\n  plugin: 'lock'\n}",
	);
});
