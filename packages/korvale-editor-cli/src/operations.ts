import type { CancellationToken } from "./cancellation.ts";
import type { UploadOptions } from "./upload/s3.ts";

// What the package offers to projects. The implementation is the editor's own, because a scene folder is exported by the same
// code that loads it into the viewport.

export type PackStep = "assets" | "scenes" | "scripts" | "upload";

export interface StepDetails {
	message: string;
	/** The step is done. */
	success?: boolean;
}

export interface PackOptions {
	/** Also creates smaller and compressed copies of images, from which the game selects. */
	optimize?: boolean;
	/** Decals with the same material become one mesh. */
	mergeDecals?: boolean;
	/** Saves all geometries of a scene in one file. */
	mergeGeometries?: boolean;
	cancellationToken?: CancellationToken;
	/** The program that compresses textures. Default: the one that is configured in the editor. */
	pvrTexToolAbsolutePath?: string | undefined;
	/** Percent. */
	onProgress?(progress: number): void;
	onStepChanged?(step: PackStep, details: StepDetails): void;
}

/** Missing values of region, endpoint and credentials are read from the project's .env file. */
export interface S3Options extends Omit<PackOptions, "onProgress" | "onStepChanged">, Omit<UploadOptions, "onStepChanged"> {
	/** Uploads the last export without exporting again. */
	noPack?: boolean;
	onStepChanged?: PackOptions["onStepChanged"];
}

export interface Operations {
	/** Exports the whole game to "public/scene", with the index of its scripts. Rejects with the reason if that fails. */
	pack(folder: string, options?: PackOptions): Promise<void>;
	/** Uploads the game to S3-compatible storage. */
	s3(folder: string, options?: S3Options): Promise<void>;
	/** Allows callers with background workers to replace methods. All others stay the same. */
	overrideWorkerMethods(methods: Partial<WorkerMethods>): void;
}

export interface BackgroundWorker {
	postMessage(data: unknown, transfer?: Transferable[]): void;
	onmessage: ((event: { data: unknown }) => void) | null;
	onerror: ((error: Error) => void) | null;
	terminate(): void;
}

export interface WorkerMethods {
	loadWorker(path: string): BackgroundWorker;
	executeSimpleWorker<T>(pathOrWorker: string | BackgroundWorker, data: object, transfer?: Transferable[]): Promise<T>;
}
