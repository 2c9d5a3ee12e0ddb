import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { convertToMp4 } from "./ffmpeg.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

let folder: string;
beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "korvale-film-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const log = vi.fn();
const convert = (chunks: string[], framesPerSecond: number) =>
	convertToMp4("ffmpeg", { chunks, framesCount: 20, folder, framesPerSecond, onProgress() {}, signal: new AbortController().signal }, log);

test("a film whose second half is damaged fails, with all that FFmpeg has said; a sound one has each rate", async () => {
	const [good, damaged] = ["1.webm", "2.webm"].map((name) => join(folder, name)) as [string, string];
	execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc=duration=0.2:size=64x36:rate=60", good]);
	writeFileSync(damaged, "half a chunk");
	for (const rate of [24, 30, 60]) {
		expect(await convert([good, good], rate)).toBe(join(folder, "video.mp4"));
	}
	log.mockClear();
	await expect(convert([good, damaged], 30)).rejects.toThrow(/"ffmpeg" ended with status \d+:\n/);
	expect(log).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/2\.webm/));
});
