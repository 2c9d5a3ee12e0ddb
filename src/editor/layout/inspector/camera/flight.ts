import type { Camera } from "korvale";
import { listen } from "../../../../tools/listen.ts";

/** Milliseconds after its last move. */
const rest = 200;

/** Calls back once a camera has stopped moving, and not in each frame of its flight. Returns a function to stop. */
export function followFlights(camera: Camera, onEnd: () => void): () => void {
	let timer: ReturnType<typeof setTimeout> | undefined;
	const stop = listen(camera.onViewMatrixChangedObservable, () => {
		clearTimeout(timer);
		timer = setTimeout(onEnd, rest);
	});
	return () => {
		clearTimeout(timer);
		stop();
	};
}
