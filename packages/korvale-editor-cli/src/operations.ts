import type { CancellationToken } from "./cancellation.ts";
import type { UploadOptions } from "./upload/s3.ts";

// What the package does for projects, as its callers see it. The editor's own code does the work: a scene folder is read for its
// game as it is for the viewport.

export type PackStep = "assets" | "scenes" | "scripts" | "upload";

export interface StepDetails {
	message: string;
	/** The step is done. */
	success?: boolean;
}

export interface PackOptions {
	/** Images also get smaller and compressed copies, from which the game chooses. */
	optimize?: boolean;
	/** Decals with the same material become one mesh. */
	mergeDecals?: boolean;
	/** All geometries of a scene lie in one file. */
	mergeGeometries?: boolean;
	cancellationToken?: CancellationToken;
	/** The program that compresses textures. Without it, the one that the user has chosen in the editor. */
	pvrTexToolAbsolutePath?: string | undefined;
	/** Percent. */
	onProgress?(progress: number): void;
	onStepChanged?(step: PackStep, details: StepDetails): void;
}

/** What the options leave out of region, endpoint and credentials stands in the project's .env file. */
export interface S3Options extends Omit<PackOptions, "onProgress" | "onStepChanged">, Omit<UploadOptions, "onStepChanged"> {
	/** Uploads what was packed before. */
	noPack?: boolean;
	onStepChanged?: PackOptions["onStepChanged"];
}

export interface Operations {
	/** Writes the project's whole game into "public/scene" and the index of its scripts. Rejects with what could not be done. */
	pack(folder: string, options?: PackOptions): Promise<void>;
	/** Puts the game into S3-compatible storage. */
	s3(folder: string, options?: S3Options): Promise<void>;
	/** Whoever has background workers of its own lends them. Each method that is left out stays. */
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
