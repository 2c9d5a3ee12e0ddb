import { files, paths } from "desktop-shell/page";
import { type Scene, Tools } from "korvale";
import { isPlaying, setActivity } from "../../../../tools/activity.ts";
import { saveSingleFileDialog } from "../../../../tools/dialog.ts";
import { reasonOf } from "../../../../tools/reason.ts";
import { stayAwake } from "../../../../tools/stay-awake.ts";
import { AlertDialogCancel } from "../../../../ui/alert-dialog.tsx";
import { Button } from "../../../../ui/button.tsx";
import { showAlert } from "../../../../ui/dialog.tsx";
import { Progress } from "../../../../ui/progress.tsx";
import { openLayer } from "../../../../ui/show-dialog.tsx";
import { SpinnerUIComponent } from "../../../../ui/spinner.tsx";
import { toast } from "../../../../ui/toaster.tsx";
import { useRedraw } from "../../../../ui/use-redraw.ts";
import { protectWork } from "../../../unsaved-work.ts";
import type { CinematicSession } from "../session.ts";
import { drawFrames, untilAborted } from "./draw.ts";
import { VideoChunks } from "./encoder.ts";
import { chooseEncoder, convertToMp4, findFfmpeg, mpeg4 } from "./ffmpeg.ts";
import { putInPlace } from "./put-in-place.tsx";

export type RenderType = "720p" | "1080p" | "4k";

const sizes: Record<RenderType, { width: number; height: number }> = {
	"720p": { width: 1280, height: 720 },
	"1080p": { width: 1920, height: 1080 },
	"4k": { width: 3840, height: 2160 },
};

export const getVideoDimensions = (type: RenderType) => sizes[type];

const saveTitle = "Save cinematic video as...";
const videoFilters = [{ name: "Mpeg-4 Video", extensions: ["mp4"] }];

/** Only one video can be rendered at a time, since it needs the viewport. Tells the user if that is the case. */
export function isBlockedByGame(): boolean {
	if (isPlaying()) {
		toast.warning("A cinematic can't be rendered while a game runs. Stop it first.");
	}
	return isPlaying();
}

/** Asks for a path, draws the frames while the window is blocked, and creates the MP4 while the user can continue to work. */
export async function renderCinematic(session: CinematicSession, range: { from: number; to: number }, type: RenderType): Promise<void> {
	const { scene, editor } = session;
	const ffmpeg = editor.path && (await findFfmpeg(editor.path));
	if (!ffmpeg) {
		showAlert("Can't render the cinematic", "FFmpeg, which makes the video, is missing on this computer. Install it and try again.");
		return;
	}
	const destination = saveSingleFileDialog({
		title: saveTitle,
		// Beside the project, since all that lies in there may get into games.
		defaultPath: paths.join(paths.dirname(paths.dirname(editor.state.projectPath!)), `${session.cinematic.name || "cinematic"}.mp4`),
		filters: videoFilters,
	});
	if (!destination || !scene) {
		return;
	}
	const encoder = await chooseEncoder(ffmpeg);
	if (isBlockedByGame()) {
		return;
	}
	if (encoder === mpeg4) {
		toast.warning("FFmpeg has no H.264 encoder on this computer. The video gets an older format, which browsers can't play.");
	}
	const video = makeVideo(session, scene, {
		ffmpeg,
		encoder,
		destination,
		...range,
		rate: session.cinematic.outputFramesPerSecond || 60,
		type,
	});
	void stayAwake(video);
	const endProtection = protectWork({ getName: () => paths.basename(destination), isUnsaved: () => true, save: () => video });
	await video;
	endProtection();
}

interface Video {
	ffmpeg: string;
	encoder: readonly string[];
	destination: string;
	/** The first frame, and the one after the last. */
	from: number;
	to: number;
	/** Frames a second. */
	rate: number;
	type: RenderType;
}

/** Returns whether the file was written. Otherwise an existing one is kept. */
async function makeVideo(session: CinematicSession, scene: Scene, video: Video): Promise<boolean> {
	const { destination } = video;
	const folder = new TemporaryFolder(destination);
	const [drawing, conversion] = [new Work(), new Work()];
	try {
		const chunks = await draw(session, scene, video, folder, drawing);
		const finished = await convert(session, video, folder, chunks, conversion);
		const path = await putInPlace(finished, { title: saveTitle, defaultPath: destination, filters: videoFilters });
		if (path) {
			toast.success("Cinematic video saved.", { description: path });
		}
		return path !== null;
	} catch (error) {
		if (!drawing.signal.aborted && !conversion.signal.aborted) {
			tellFailure(session, destination, error);
		}
		return false;
	} finally {
		await folder.remove();
	}
}

/** Returns the files that hold the frames. */
async function draw(
	session: CinematicSession,
	scene: Scene,
	{ from, to, rate, type }: Video,
	folder: TemporaryFolder,
	work: Work,
): Promise<readonly string[]> {
	setActivity("rendering-video");
	const overlay = showOverlay(work);
	const size = getVideoDimensions(type);
	const chunks = new VideoChunks(folder.path, size, rate);
	const { signal } = work;
	try {
		await folder.create();
		await drawFrames(session, scene, {
			from,
			to,
			rate,
			type,
			...size,
			signal,
			onProgress: (share) => work.show(share),
			take: (canvas) => chunks.add(canvas),
		});
		await untilAborted(chunks.finish(), signal);
		return chunks.paths;
	} catch (error) {
		chunks.cancel();
		throw error;
	} finally {
		overlay.close();
		setActivity("editing");
	}
}

/** Returns where the video lies. */
async function convert(
	{ editor }: CinematicSession,
	{ ffmpeg, encoder, from, to, rate }: Video,
	folder: TemporaryFolder,
	chunks: readonly string[],
	work: Work,
): Promise<string> {
	const { console } = editor.layout;
	const notice = toast(<CinematicConvertProgressComponent work={work} />, { duration: Number.POSITIVE_INFINITY, dismissible: false });
	const conversion = {
		chunks,
		framesCount: ((to - from) * rate) / 60,
		folder: folder.path,
		framesPerSecond: rate,
		encoder,
		onProgress: (share: number) => work.show(share),
		signal: work.signal,
	};
	try {
		return await convertToMp4(ffmpeg, conversion, (text) => text && console.log(text));
	} finally {
		toast.dismiss(notice);
	}
}

function tellFailure({ editor }: CinematicSession, destination: string, error: unknown): void {
	const reason = reasonOf(error);
	editor.layout.console.error(`Failed to convert cinematic video at: ${destination}\n ${reason}`);
	toast.error("The cinematic video was not saved", { description: reason });
}

/**
 * A temporary folder for the parts of a video, beside its destination. Its name allows the window to write there, and it is
 * removed with the page.
 */
class TemporaryFolder {
	readonly path: string;
	private readonly _parent: string;

	constructor(destination: string) {
		this._parent = paths.dirname(destination);
		this.path = paths.join(this._parent, `.${paths.basename(destination)}.${Tools.RandomId()}`);
	}

	async create(): Promise<void> {
		await files.createFolder(this.path);
		window.addEventListener("pagehide", this._leave);
	}

	private readonly _leave = () => void files.removeTree(this.path, this._parent);

	async remove(): Promise<void> {
		window.removeEventListener("pagehide", this._leave);
		await files.removeTree(this.path, this._parent).catch((error) => console.warn(`"${this.path}" could not be removed.`, error));
	}
}

/** The progress of one of the two phases of rendering, with a button to cancel it. */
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
}

function WorkProgress({ work, className }: { work: Work; className?: string }) {
	work.onProgress = useRedraw();
	return <Progress value={work.progress} className={className} />;
}

/** Lies over the whole window: nothing may change what is drawn. Escape does nothing, since it may only wake the screen. */
const showOverlay = (work: Work) =>
	openLayer(() => ({
		title: "Rendering cinematic...",
		asChild: true,
		body: (
			// The dialog has the focus. Otherwise the space bar, which plays a cinematic, would press "Cancel".
			<div data-first tabIndex={-1} className="flex flex-col items-center gap-4 outline-none">
				<SpinnerUIComponent width={64} />
				<WorkProgress work={work} className="w-64" />
			</div>
		),
		footer: <AlertDialogCancel onClick={() => work.cancel()}>Cancel</AlertDialogCancel>,
		fitsContent: true,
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
