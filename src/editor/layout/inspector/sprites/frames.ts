import type { Sprite } from "korvale";

/** All frames that a sprite can show, in the order in which animations count them. */
export function listFrames({ manager }: Sprite): { cellIndex: number; cellRef: string }[] {
	if (manager.frameNames) {
		return manager.frameNames.map((cellRef, cellIndex) => ({ cellIndex, cellRef }));
	}
	const { width, height } = manager.texture?.getSize() ?? { width: 0, height: 0 };
	const count = Math.floor(width / manager.cellWidth) * Math.floor(height / manager.cellHeight);
	return Array.from({ length: count }, (_, cellIndex) => ({ cellIndex, cellRef: "" }));
}
