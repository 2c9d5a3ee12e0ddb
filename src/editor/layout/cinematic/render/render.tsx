import { files, paths } from "desktop-shell/page";
import { Tools } from "korvale";
import { saveSingleFileDialog } from "../../../../tools/dialog.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { AlertDialogCancel } from "../../../../ui/alert-dialog.tsx";
import { Button } from "../../../../ui/button.tsx";
import { showAlert } from "../../../../ui/dialog.tsx";
import { Progress } from "../../../../ui/progress.tsx";
import { openLayer } from "../../../../ui/show-dialog.tsx";
import { SpinnerUIComponent } from "../../../../ui/spinner.tsx";
import { toast } from "../../../../ui/toaster.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import type { CinematicSession } from "../session.ts";
import { drawFrames } from "./draw.ts";
import { VideoChunks } from "./encoder.ts";
import { convertToMp4, findFfmpeg } from "./ffmpeg.ts";

export type RenderType = "720p" | "1080p" | "4k";

const sizes: Record<RenderType, { width: number; height: number }> = {
	"720p": { width: 1280, height: 720 },
	"1080p": { width: 1920, height: 1080 },
	"4k": { width: 3840, height: 2160 },
};

export const getVideoDimensions = (type: RenderType) => sizes[type];

/** Asks where to, draws the frames while the window waits, and makes the MP4 of them while the user works on. */
export async function renderFilm(session: CinematicSession, range: { from: number; to: number }, type: RenderType): Promise<void> {
	const { scene, editor } = session;
	const ffmpeg = editor.path && (await findFfmpeg(editor.path));
	if (!ffmpeg) {
		showAlert("Can't render the cinematic", "FFmpeg, which makes the video, is missing on this computer. Install it and try again.");
		return;
	}
	const destination = saveSingleFileDialog({
		title: "Save cinematic video as...",
		filters: [{ name: "Mpeg-4 Video", extensions: ["mp4"] }],
	});
	if (!destination || !scene) {
		return;
	}
	const folder = await TemporaryFolder.create(destination).catch((error) => {
		new Work().tellFailure(session, destination, error);
		return null;
	});
	if (!folder) {
		return;
	}
	const chunks = new VideoChunks(folder.path, getVideoDimensions(type));
	const drawing = new Work();
	const overlay = showOverlay(drawing);
	try {
		await drawFrames(session, scene, {
			...range,
			type,
			...getVideoDimensions(type),
			signal: drawing.signal,
			onProgress: (share) => drawing.show(share),
			take: (canvas) => chunks.add(canvas),
		});
		await chunks.finish();
		drawing.signal.throwIfAborted();
	} catch (error) {
		await chunks.cancel();
		await folder.remove();
		drawing.tellFailure(session, destination, error);
		return;
	} finally {
		overlay.close();
	}
	void convert(session, { ffmpeg, destination, folder, chunks: chunks.paths, framesCount: range.to - range.from });
}

interface Video {
	ffmpeg: string;
	destination: string;
	folder: TemporaryFolder;
	chunks: readonly string[];
	framesCount: number;
}

async function convert(session: CinematicSession, { ffmpeg, destination, folder, chunks, framesCount }: Video): Promise<void> {
	const { console } = session.editor.layout;
	const work = new Work();
	const notice = toast(<CinematicConvertProgressComponent work={work} />, { duration: Number.POSITIVE_INFINITY, dismissible: false });
	try {
		const conversion = {
			chunks,
			framesCount,
			folder: folder.path,
			framesPerSecond: session.cinematic.outputFramesPerSecond || 60,
			onProgress: (share: number) => work.show(share),
			signal: work.signal,
		};
		const video = await convertToMp4(ffmpeg, conversion, (text) => text && console.log(text));
		// Only now: a former video stays whole whatever happens before.
		await files.rename(video, destination);
		toast.success("Cinematic video saved.", { description: destination });
	} catch (error) {
		work.tellFailure(session, destination, error);
	} finally {
		toast.dismiss(notice);
		await folder.remove();
	}
}

/** Holds the parts of a video beside its destination, under a name that lets the window write there, and goes with the page. */
class TemporaryFolder {
	private constructor(
		readonly path: string,
		private readonly _parent: string,
	) {}

	static async create(destination: string): Promise<TemporaryFolder> {
		const parent = paths.dirname(destination);
		const folder = new TemporaryFolder(paths.join(parent, `.${paths.basename(destination)}.${Tools.RandomId()}`), parent);
		await files.createFolder(folder.path);
		window.addEventListener("pagehide", folder._leave);
		return folder;
	}

	private readonly _leave = () => void files.removeTree(this.path, this._parent);

	async remove(): Promise<void> {
		window.removeEventListener("pagehide", this._leave);
		await files.removeTree(this.path, this._parent).catch((error) => console.warn(`"${this.path}" could not be removed.`, error));
	}
}

/** One of the two halves of a render: how far it is, and that the user may cancel it. */
class Work {
	progress = 0;
	onProgress = () => {};
	private readonly _cancellation = new AbortController();
	readonly signal = this._cancellation.signal;

	cancel(): void {
		this._cancellation.abort();
	}

	show(share: number): void {
		const progress = Math.floor(share * 100);
		if (progress !== this.progress) {
			this.progress = progress;
			this.onProgress();
		}
	}

	/** Says nothing when the user has cancelled it. */
	tellFailure({ editor }: CinematicSession, destination: string, error: unknown): void {
		if (!this.signal.aborted) {
			const reason = reasonOf(error);
			editor.layout.console.error(`Failed to convert cinematic video at: ${destination}\n ${reason}`);
			toast.error("The cinematic video was not saved", { description: reason });
		}
	}
}

function WorkProgress({ work, className }: { work: Work; className?: string }) {
	work.onProgress = useRedraw();
	return <Progress value={work.progress} className={className} />;
}

/** Lies over the whole window: nothing may change what is drawn. */
const showOverlay = (work: Work) =>
	openLayer(() => ({
		title: "Rendering cinematic...",
		asChild: true,
		body: (
			<div className="flex flex-col items-center gap-4">
				<SpinnerUIComponent width={64} />
				<WorkProgress work={work} className="w-64" />
			</div>
		),
		footer: <AlertDialogCancel onClick={() => work.cancel()}>Cancel</AlertDialogCancel>,
		fitsContent: true,
		onEscape: () => work.cancel(),
	}));

function CinematicConvertProgressComponent({ work }: { work: Work }) {
	return (
		<div className="flex w-full items-center gap-4">
			<SpinnerUIComponent width={24} />
			<div className="flex flex-1 flex-col gap-2">
				Converting mp4...
				<WorkProgress work={work} />
			</div>
			<Button variant="secondary" onClick={() => work.cancel()}>
				Cancel
			</Button>
		</div>
	);
}
