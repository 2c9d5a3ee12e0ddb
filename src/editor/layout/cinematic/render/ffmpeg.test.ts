/*
 * Runs the conversion with the real `ffmpeg` and reads the result back with `ffprobe`, so both
 * must be on the path. The choice of an encoder is tested against a small shell script instead,
 * which plays an FFmpeg with a given set of encoders. Each test works in a temporary folder of its
 * own, which is removed afterwards.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { chooseEncoder, convertToMp4, mpeg4 } from "./ffmpeg.ts";

vi.mock("desktop-shell/page", () => import("../../../../../tests/support/file-shell.ts"));

let folder: string;
beforeEach(() => {
	folder = mkdtempSync(join(tmpdir(), "korvale-film-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

const log = vi.fn();
const convert = (chunks: string[], framesPerSecond: number, encoder: readonly string[] = []) =>
	convertToMp4(
		"ffmpeg",
		{ chunks, framesCount: 20, folder, framesPerSecond, encoder, onProgress() {}, signal: new AbortController().signal },
		log,
	);

const probe = (video: string) =>
	execFileSync("ffprobe", [
		"-v",
		"error",
		"-count_frames",
		"-show_entries",
		"stream=codec_name,r_frame_rate,nb_read_frames",
		"-of",
		"csv=p=0",
		video,
	])
		.toString()
		.trim();

test("a film whose second half is damaged fails, with all that FFmpeg has said; a sound one has each rate", async () => {
	const [good, damaged] = ["1.webm", "2.webm"].map((name) => join(folder, name)) as [string, string];
	execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc=duration=0.2:size=64x36:rate=60", good]);
	writeFileSync(damaged, "half a chunk");
	// 0.2 seconds at 60 frames a second are 12 frames, and the chunk is joined twice. All 24 must
	// remain at each rate, since times are computed from frame numbers: a lower rate makes the
	// film longer and drops nothing.
	for (const rate of [24, 30, 60]) {
		expect(probe(await convert([good, good], rate))).toBe(`h264,${rate}/1,24`);
	}
	// Each conversion logs once when it ends, even if it succeeds, so the three above must not
	// count.
	log.mockClear();
	await expect(convert([good, damaged], 30)).rejects.toThrow(/"ffmpeg" ended with status \d+:\n/);
	expect(log).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(/2\.webm/));
});

test.each([
	["its own choice", "libx264", "true", []],
	["OpenH264", "libopenh264", "true", ["-c:v", "libopenh264", "-b:v", "25M"]],
	["the old format, if the other is only listed", "libopenh264", "false", mpeg4],
])("FFmpeg gets %s", async (_, listed, trial, expected) => {
	const program = join(folder, "ffmpeg");
	// Arguments that end in `-encoders` get the list; all others are the trial encoding, whose
	// exit status is that of `true` or `false`.
	writeFileSync(program, `#!/bin/sh\ncase "$*" in *-encoders) echo " V....D ${listed} H.264";; *) ${trial};; esac\n`, { mode: 0o755 });
	expect(await chooseEncoder(program)).toEqual(expected);
});

test("videos in the old format have bits enough", async () => {
	const chunk = join(folder, "1.webm");
	execFileSync("ffmpeg", ["-v", "error", "-f", "lavfi", "-i", "testsrc=duration=0.2:size=64x36:rate=60", chunk]);
	expect(probe(await convert([chunk], 60, mpeg4))).toBe("mpeg4,60/1,12");
});
