let isDrawn = false;

/** A video is being drawn, frame by frame in the edited scene: nobody else may have it meanwhile. */
export const isVideoDrawn = (): boolean => isDrawn;

/** Answers how to end that. */
export function claimSceneForVideo(): () => void {
	isDrawn = true;
	return () => {
		isDrawn = false;
	};
}

export const videoHindrance = "The scene can't be played while a video of it is drawn. Wait until that is over, or cancel it.";
