import { application, files, paths, processes } from "desktop-shell/page";
import { isWindows } from "../../../../tools/os.ts";

const suffix = () => (isWindows() ? ".exe" : "");

/** The program that comes with the application, or else the system's. Null if there is none. */
export async function findFfmpeg(applicationPath: string): Promise<string | null> {
	const folder = application.env["DEBUG"] ? "bin" : "../../bin";
	const own = paths.join(applicationPath, folder, `ffmpeg${suffix()}`);
	if (await files.exists(own)) {
		return own;
	}
	try {
		const { code } = await processes.run("ffmpeg", ["-version"]).result;
		return code === 0 ? "ffmpeg" : null;
	} catch {
		return null; // it can't be started
	}
}

interface Conversion {
	/** The chunks, in their order. */
	chunks: readonly string[];
	/** Frames in all of them. */
	framesCount: number;
	/** The folder with the chunks, into which the video is written, too. */
	folder: string;
	framesPerSecond: number;
	onProgress(share: number): void;
	signal: AbortSignal;
}

const quote = (path: string) => `'${path.replaceAll("'", "'\\''")}'`;

/** Joins chunks of sixty frames a second into an MP4, and returns its path. What FFmpeg says goes to `log`. */
export async function convertToMp4(ffmpeg: string, conversion: Conversion, log: (text: string) => void): Promise<string> {
	const { chunks, framesCount, folder, framesPerSecond, onProgress, signal } = conversion;
	const list = paths.join(folder, "chunks.txt");
	const video = paths.join(folder, "video.mp4");
	await files.write(list, chunks.map((chunk) => `file ${quote(chunk)}`).join("\n"));
	// Times in the chunks are rounded to milliseconds, and therefore uneven. Computed from the frame numbers, they are exact.
	const filter = `setpts=N/60/TB,fps=${framesPerSecond},scale=in_color_matrix=bt709:out_color_matrix=bt709`;
	const colors = ["-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709"];
	const input = ["-y", "-nostats", "-progress", "pipe:1", "-f", "concat", "-safe", "0", "-i", list];
	signal.throwIfAborted();
	const total = Math.max(1, (framesCount * framesPerSecond) / 60);
	const run = processes.run(ffmpeg, [...input, "-vf", filter, "-an", ...colors, video], {
		onOutput(text, stream) {
			const frame = /frame=\s*(\d+)/g.exec(text)?.[1];
			if (stream === "stdout" && frame) {
				onProgress(Math.min(1, Number(frame) / total));
			}
		},
	});
	signal.addEventListener("abort", run.kill);
	try {
		const { code, stderr } = await run.result;
		signal.throwIfAborted();
		if (code !== 0) {
			throw new Error(stderr.trim().split("\n").at(-1) || `FFmpeg ended with status ${code}`);
		}
		log(stderr);
		return video;
	} finally {
		signal.removeEventListener("abort", run.kill);
	}
}
