import { Group } from "three/webgpu";
import type { Scene } from "../../scene/index.ts";
import type { Sprite, SpriteManager } from "../../sprites/index.ts";
import type { DrawnKind, Stage } from "../frame/picture.ts";
import { QuadCloud } from "./quadCloud.ts";

/** The sprites of a scene: one cloud of squares for each sheet. */
export class SpriteCopies implements DrawnKind {
	readonly drawn = new Group();
	private readonly clouds = new Map<SpriteManager, QuadCloud>();
	private readonly scene: Scene;
	private readonly textures: Stage["studio"]["textures"];
	private readonly look: Stage["look"];

	constructor({ scene, studio, look }: Stage) {
		this.scene = scene;
		this.textures = studio.textures;
		this.look = look;
	}

	update(): void {
		const { spriteManagers } = this.scene;
		if (this.clouds.size > 0) {
			const present = new Set(spriteManagers);
			for (const [manager, cloud] of this.clouds) {
				if (!present.has(manager)) {
					this.drawn.remove(cloud.drawn);
					cloud.dispose();
					this.clouds.delete(manager);
				}
			}
		}
		for (const manager of spriteManagers) {
			this.updateManager(manager);
		}
	}

	private updateManager(manager: SpriteManager): void {
		let cloud = this.clouds.get(manager);
		if (!cloud) {
			cloud = new QuadCloud();
			this.clouds.set(manager, cloud);
			this.drawn.add(cloud.drawn);
		}
		const { texture } = manager;
		if (texture) {
			texture.updateSamplingMode(manager.pixelPerfect ? 1 : 2); // Texture.NEAREST_SAMPLINGMODE, BILINEAR
		}
		const picture = texture && this.textures.get(texture, false);
		const wanted = Math.min(manager.sprites.length, manager.capacity);
		cloud.reserve(wanted);
		cloud.show(picture ? writeSprites(manager, wanted, cloud) : 0, {
			picture: picture ?? null,
			alphaMode: manager.blendMode,
			writesDepth: !manager.disableDepthWrite,
			hasFog: this.look.hasFog && manager.fogEnabled,
			hasEvenDepth: this.look.hasEvenDepth,
		});
	}

	dispose(): void {
		for (const cloud of this.clouds.values()) {
			cloud.dispose();
		}
		this.clouds.clear();
	}
}

/** Returns how many there are to be seen. */
function writeSprites(manager: SpriteManager, wanted: number, cloud: QuadCloud): number {
	const { width, height } = manager.texture!.getSize(); // asked for its picture before
	const isFlipped = manager.texture!.internalTexture?.isFlipped ?? false;
	let count = 0;
	for (let index = 0; index < wanted; index++) {
		const sprite = manager.sprites[index]!;
		if (sprite.isVisible && readSprite(sprite, manager, width, height, isFlipped, cloud.next)) {
			cloud.write(count++);
		}
	}
	return count;
}

function readSprite(
	sprite: Sprite,
	manager: SpriteManager,
	width: number,
	height: number,
	isFlipped: boolean,
	next: Float32Array,
): boolean {
	const cell = manager.getCell(sprite);
	if (!cell) {
		return false;
	}
	const { position, color, overrideColor, invertU, invertV } = sprite;
	next[0] = position.x;
	next[1] = position.y;
	next[2] = position.z;
	next[3] = sprite.angle;
	next[4] = sprite.width;
	next[5] = sprite.height;
	const [across, down] = [cell.w / width, cell.h / height];
	const top = isFlipped ? 1 - cell.y / height : cell.y / height;
	const drop = isFlipped ? -down : down;
	next[8] = cell.x / width + (invertU ? across : 0);
	next[9] = top + (invertV ? drop : 0);
	next[10] = invertU ? -across : across;
	next[11] = invertV ? -drop : drop;
	next[12] = color.r * (overrideColor?.r ?? 1);
	next[13] = color.g * (overrideColor?.g ?? 1);
	next[14] = color.b * (overrideColor?.b ?? 1);
	next[15] = color.a * (overrideColor?.a ?? 1);
	return true;
}
