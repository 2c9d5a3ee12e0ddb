let isForGame = false;

/** Presses keys for the game that runs in the viewport. No command of the editor hears them. */
export function pressForGame(press: () => void): void {
	isForGame = true;
	try {
		press();
	} finally {
		isForGame = false;
	}
}

export const isPressedForGame = (): boolean => isForGame;
