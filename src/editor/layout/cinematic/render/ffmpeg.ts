import { application, files, paths, processes } from "desktop-shell/page";
import { isWindows } from "../../../../tools/os.ts";
import { executeAsync } from "../../../../tools/process.ts";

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

const openH264 = ["-c:v", "libopenh264", "-b:v", "25M"];
/** An old format, which FFmpeg would otherwise give far too few bits. */
export const mpeg4 = ["-c:v", "mpeg4", "-q:v", "2"];

/** Options for an encoder that this FFmpeg has. Some systems leave out x264, its usual one, or list the other without having it. */
export async function chooseEncoder(ffmpeg: string): Promise<readonly string[]> {
	const { stdout } = await processes.run(ffmpeg, ["-hide_banner", "-encoders"]).result;
	if (stdout.includes(" libx264 ")) {
		return [];
	}
	const frame = ["-f", "lavfi", "-i", "color=size=64x64:duration=0.1"];
	const { code } = await processes.run(ffmpeg, [...frame, ...openH264, "-f", "null", "-"]).result;
	return code === 0 ? openH264 : mpeg4;
}

interface Conversion {
	/** The chunks, in their order. */
	chunks: readonly string[];
	/** Frames in all of them. */
	framesCount: number;
	/** The folder with the chunks, into which the video is written, too. */
	folder: string;
	framesPerSecond: number;
	/** See `chooseEncoder`. */
	encoder: readonly string[];
	onProgress(share: number): void;
	signal: AbortSignal;
}

const quote = (path: string) => `'${path.replaceAll("'", "'\\''")}'`;

/** Joins chunks into an MP4, and returns its path. What FFmpeg says goes to `log`. */
export async function convertToMp4(ffmpeg: string, conversion: Conversion, log: (text: string) => void): Promise<string> {
	const { chunks, framesCount, folder, framesPerSecond, encoder, onProgress, signal } = conversion;
	const list = paths.join(folder, "chunks.txt");
	const video = paths.join(folder, "video.mp4");
	await files.write(list, chunks.map((chunk) => `file ${quote(chunk)}`).join("\n"));
	// Times in the chunks are rounded to milliseconds, and therefore uneven. Computed from the frame numbers, they are exact.
	const filter = `setpts=N/${framesPerSecond}/TB,fps=${framesPerSecond},scale=in_color_matrix=bt709:out_color_matrix=bt709`;
	const colors = ["-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709"];
	// Otherwise a video that a full disk has cut off counts as complete.
	const input = ["-xerror", "-y", "-nostats", "-progress", "pipe:1", "-f", "concat", "-safe", "0", "-i", list];
	let said = "";
	try {
		await executeAsync(ffmpeg, [...input, "-vf", filter, "-an", ...colors, ...encoder, video], {
			signal,
			onOutput(text, stream) {
				const frame = /frame=\s*(\d+)/.exec(text)?.[1];
				if (stream === "stderr") {
					said += text;
				} else if (frame) {
					onProgress(Math.min(1, Number(frame) / framesCount));
				}
			},
		});
		return video;
	} finally {
		log(said);
	}
}
