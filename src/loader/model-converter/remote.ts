import { paths, workers } from "desktop-shell/page";

export interface RemoteConversionRequest {
	path: string;
	/** Replaced when the service has returned a model. */
	targetPath: string;
}

export type RemoteConversionReply = { progress: number } | { isWritten: true } | { refusal: string };

/** Formats that the service may read better than this application's converter. */
export const remoteExtensions: readonly string[] = [".fbx", ".blend"];

/**
 * Lets the service at `EDITOR_TOOLS_URL` make a .glb file of a model. `progress` is called with how much of the model was sent,
 * from 0 to 100. Returns the path of the new file, or an empty string when that failed.
 */
export async function tryConvertSceneFile(absolutePath: string, progress?: (percentage: number) => void): Promise<string> {
	const targetPath = paths.join(paths.dirname(absolutePath), `editor-generated_${paths.basename(absolutePath)}.glb`);
	const worker = workers.start("remote-converter");
	try {
		return await new Promise((resolve, reject) => {
			worker.onerror = reject;
			worker.onmessage = ({ data }) => {
				const reply = data as RemoteConversionReply; // the thread sends nothing else
				if ("progress" in reply) {
					progress?.(reply.progress);
				} else if ("refusal" in reply) {
					reject(new Error(reply.refusal));
				} else {
					resolve(targetPath);
				}
			};
			worker.postMessage({ path: absolutePath, targetPath } satisfies RemoteConversionRequest);
		});
	} catch (error) {
		console.error(`"${absolutePath}" was not converted by the service.`, error);
		return "";
	} finally {
		worker.terminate();
	}
}
