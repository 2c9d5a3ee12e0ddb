/*
 * Turns the sprite managers of a scene into depth-sorted quads, with one `SortedQuads` kept per
 * manager between updates. `update` first drops the quads of managers that have left, then
 * refreshes the rest. For a manager, room is reserved, its visible sprites are packed into the
 * shared `next` array and written one after another, and only then are the quads shown.
 * `ShownCell` works out where a sprite's picture lies on the sheet, and `readSprite` combines that
 * with the sprite's size, angle, flips and colour.
 */
import { Group } from "three/webgpu";
import type { Camera } from "../../cameras/index.ts";
import { Vector3 } from "../../maths/vector3.ts";
import type { Scene } from "../../scene/index.ts";
import type { Sprite, SpriteManager } from "../../sprites/index.ts";
import type { Renderable, RenderView, SceneContext } from "../frame/renderView.ts";
import type { SeenValues } from "../seenValues.ts";
import { SortedQuads } from "./sortedQuads.ts";

/** The sprites of a scene: one set of quads for each sheet. */
export class SpriteCopies implements Renderable {
	readonly drawn = new Group();
	private readonly quads = new Map<SpriteManager, SortedQuads>();
	private readonly scene: Scene;
	private readonly textures: SceneContext["shared"]["textures"];
	private readonly look: SceneContext["look"];
	/**
	 * Holds the very vectors that `SortedQuads` moves in place, so a middle is added once and must
	 * be deleted by the same reference.
	 */
	private readonly between: SceneContext["meshes"]["groups"]["between"];

	constructor({ scene, shared, look, meshes }: SceneContext) {
		this.between = meshes.groups.between;
		this.scene = scene;
		this.textures = shared.textures;
		this.look = look;
	}

	update({ camera }: RenderView): void {
		const { spriteManagers } = this.scene;
		if (this.quads.size > 0) {
			const present = new Set(spriteManagers);
			for (const [manager, quads] of this.quads) {
				if (!present.has(manager)) {
					this.drawn.remove(quads.drawn);
					this.between.delete(quads.middle);
					quads.dispose();
					this.quads.delete(manager);
				}
			}
		}
		for (const manager of spriteManagers) {
			this.updateManager(manager, camera);
		}
	}

	/**
	 * Leftover quads count too: after the last manager has gone, `update` is still needed once to
	 * dispose of them.
	 */
	isIdle({ scene }: RenderView, seen: SeenValues): boolean {
		seen.seeList(scene, "spriteManagers");
		return scene.spriteManagers.length === 0 && this.quads.size === 0;
	}

	private updateManager(manager: SpriteManager, camera: Camera): void {
		let quads = this.quads.get(manager);
		if (!quads) {
			quads = new SortedQuads();
			this.quads.set(manager, quads);
			this.drawn.add(quads.drawn);
			this.between.add(quads.middle);
		}
		const { texture } = manager;
		if (texture) {
			texture.updateSamplingMode(manager.pixelPerfect ? 1 : 2); // Texture.NEAREST_SAMPLINGMODE, BILINEAR
		}
		const spriteSheet = texture && this.textures.get(texture, false);
		// Counted before visibility is known: with a capacity of 100, the 101st sprite isn't drawn
		// even if earlier ones are hidden.
		const wanted = Math.min(manager.sprites.length, manager.capacity);
		quads.reserve(wanted);
		const look = {
			texture: spriteSheet ?? null,
			alphaMode: manager.blendMode,
			writesDepth: !manager.disableDepthWrite,
			hasFog: this.look.hasFog && manager.fogEnabled,
			hasLogarithmicDepth: this.look.hasLogarithmicDepth,
			cells: manager.pixelPerfect ? ("sharp" as const) : ("smooth" as const),
		};
		// Without a sheet the count is 0, which hides the quads but keeps them for later.
		// Otherwise the sprites are written while the arguments are evaluated, so before `show`
		// looks for changes.
		quads.show(spriteSheet ? writeSprites(manager, wanted, quads) : 0, look, camera);
	}

	dispose(): void {
		for (const quads of this.quads.values()) {
			quads.dispose();
		}
		this.quads.clear();
	}
}

/** A cell's position on its sheet, from 0 to 1. Neighbours often show the same one, which is then looked up once. */
class ShownCell {
	/**
	 * Valid only after `find` has returned true: a missing cell leaves the numbers of the one
	 * before.
	 */
	left = 0;
	top = 0;
	across = 0;
	down = 0;
	/** Which part of the sprite it fills, since packers cut off empty edges: its size, and how far right and up its middle is. */
	width = 1;
	height = 1;
	right = 0;
	up = 0;
	/** It lies on its side. */
	isTurned = false;
	private index = -1;
	private frame: string | null = null;
	private isThere = false;
	private readonly manager: SpriteManager;
	private readonly size: { width: number; height: number };
	private readonly isFlipped: boolean;

	constructor(manager: SpriteManager) {
		const texture = manager.texture!; // its texture was asked for before
		this.manager = manager;
		this.size = texture.getSize();
		this.isFlipped = texture.internalTexture?.isFlipped ?? false;
	}

	/** False where the sheet has no such cell. */
	find(sprite: Sprite): boolean {
		if (sprite.cellIndex === this.index && sprite.cellRef === this.frame) {
			return this.isThere;
		}
		this.index = sprite.cellIndex;
		this.frame = sprite.cellRef;
		const cell = this.manager.getCell(sprite);
		this.isThere = cell !== null;
		if (cell) {
			const { width, height } = this.size;
			const { rotated = false, sourceSize, spriteSourceSize } = this.manager.atlas?.frames[sprite.cellRef] ?? {};
			// Width and height are swapped for a turned cell: one of 30 by 50 covers 50 by 30
			// pixels of the sheet.
			const [w, h] = rotated ? [cell.h, cell.w] : [cell.w, cell.h];
			this.left = cell.x / width;
			// In a flipped texture rows count from the other end, so `down` is negative: with a
			// height of 256, y = 64 and h = 32, it runs from 0.75 to 0.625.
			this.top = this.isFlipped ? 1 - cell.y / height : cell.y / height;
			this.across = w / width;
			this.down = (this.isFlipped ? -h : h) / height;
			this.isTurned = rotated;
			const whole = sourceSize ?? cell;
			const part = (sourceSize && spriteSourceSize) ?? { ...whole, x: 0, y: 0 };
			this.width = part.w / whole.w;
			this.height = part.h / whole.h;
			// Measured from the middle of the untrimmed picture: a part 40 wide at x = 10 of 100
			// gives a width of 0.4 and -0.2 here. Untrimmed cells give 1 and 0.
			this.right = (part.x + part.w / 2) / whole.w - 0.5;
			this.up = 0.5 - (part.y + part.h / 2) / whole.h;
		}
		return this.isThere;
	}
}

/** Returns how many are visible. */
function writeSprites(manager: SpriteManager, wanted: number, quads: SortedQuads): number {
	// Made anew for every pass, so a remembered cell never outlives a change of the sheet or atlas
	// between updates.
	const cell = new ShownCell(manager);
	const { sprites, scale } = manager;
	const parentWorld = manager.parent?.getWorldMatrix() ?? null;
	let count = 0;
	for (let index = 0; index < wanted; index++) {
		const sprite = sprites[index]!;
		if (sprite.isVisible && cell.find(sprite)) {
			const position = parentWorld ? Vector3.TransformPoint(sprite.position, parentWorld, worldPosition) : sprite.position;
			readSprite(sprite, position, scale, cell, quads.next);
			// Hidden sprites and those without a cell take no slot, so the first `count` quads
			// have no gaps.
			quads.write(count++);
		}
	}
	return count;
}

/**
 * Shared by all sprites with a parent and overwritten by the next one; `readSprite` copies its
 * numbers at once.
 */
const worldPosition = new Vector3();

function readSprite(sprite: Sprite, position: Vector3, scale: number, cell: ShownCell, next: Float32Array): void {
	const { left, top, across, down, isTurned } = cell;
	const { color, overrideColor } = sprite;
	const [width, height] = [sprite.width * scale, sprite.height * scale];
	// A mirrored sprite has its cut-off edges on the other side, so the offset changes sign as
	// well.
	const right = (sprite.invertU ? -cell.right : cell.right) * width;
	const up = (sprite.invertV ? -cell.up : cell.up) * height;
	// What lies on its side is turned back, so that its width is the sprite's height.
	const [invertU, invertV] = isTurned ? [sprite.invertV, sprite.invertU] : [sprite.invertU, sprite.invertV];
	next[0] = position.x;
	next[1] = position.y;
	next[2] = position.z;
	next[3] = isTurned ? sprite.angle + Math.PI / 2 : sprite.angle;
	next[4] = isTurned ? height * cell.height : width * cell.width;
	next[5] = isTurned ? width * cell.width : height * cell.height;
	// The quad's offset is rotated along with it. A quarter turn takes (a, b) to (-b, a), so (up,
	// -right) ends up as (right, up) again.
	next[6] = isTurned ? up : right;
	next[7] = isTurned ? -right : up;
	// Mirrors by starting at the far edge and going back: 0.25 and 0.125 become 0.375 and -0.125,
	// which covers the same cell.
	next[8] = invertU ? left + across : left;
	next[9] = invertV ? top + down : top;
	next[10] = invertU ? -across : across;
	next[11] = invertV ? -down : down;
	next[12] = color.r;
	next[13] = color.g;
	next[14] = color.b;
	next[15] = color.a;
	if (overrideColor) {
		next[12] *= overrideColor.r;
		next[13] *= overrideColor.g;
		next[14] *= overrideColor.b;
		next[15] *= overrideColor.a;
	}
}
