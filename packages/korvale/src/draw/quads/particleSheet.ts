import type { BaseParticleSystem } from "../../particles/index.ts";

/** The cells that particles go through in their life; those without a sheet stay in the only cell there is. */
export interface ParticleSheet {
	first: number;
	count: number;
	/** How often they go through all cells. */
	runs: number;
	columns: number;
	/** Where the first line of cells begins, and the size of a cell, in texture coordinates. Upside down the height is negative. */
	top: number;
	width: number;
	height: number;
}

export function getSheet(system: BaseParticleSystem): ParticleSheet {
	const { particleTexture, startSpriteCellID, endSpriteCellID, spriteCellChangeSpeed, spriteCellWidth, spriteCellHeight } = system;
	const { width, height } = particleTexture?.getSize() ?? { width: 0, height: 0 };
	const isFlipped = particleTexture?.internalTexture?.isFlipped ?? false;
	const [top, side] = isFlipped ? [1, -1] : [0, 1];
	if (!(system.isAnimationSheetEnabled && width > 0 && spriteCellWidth > 0 && spriteCellHeight > 0)) {
		return { first: 0, count: 1, runs: 0, columns: 1, top, width: 1, height: side };
	}
	return {
		first: startSpriteCellID,
		count: Math.max(0, endSpriteCellID - startSpriteCellID) + 1,
		runs: spriteCellChangeSpeed,
		columns: Math.max(1, Math.floor(width / spriteCellWidth)),
		top,
		width: spriteCellWidth / width,
		height: (side * spriteCellHeight) / height,
	};
}
