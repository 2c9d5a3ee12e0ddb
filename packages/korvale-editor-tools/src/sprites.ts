import { CopyRecord, type PlainRecord, ResolveUrl, type Scene, type SpriteAtlas, SpriteManager } from "korvale";
import { loadAtlas } from "./atlas.ts";
import { findFrames, nameFrames } from "./frame-names.ts";

/** The atlas in a file, with its frames by name. */
export async function loadSpriteAtlas(path: string): Promise<SpriteAtlas & { meta: { image: string } }> {
	const atlas = await loadAtlas(path);
	return { ...atlas, frames: Object.fromEntries(atlas.frames.map((frame) => [frame.filename, frame])) };
}

const listAnimations = ({ metadata }: { metadata?: PlainRecord | null }): PlainRecord[] => metadata?.spriteAnimations ?? [];

/** As `readSpriteManager` reads it. */
export function serializeSpriteManager(manager: SpriteManager): PlainRecord {
	const record = manager.serialize();
	for (const sprite of record.sprites as PlainRecord[]) {
		for (const animation of listAnimations(sprite)) {
			Object.assign(animation, nameFrames(animation, ["from", "to"], manager.frameNames ?? [])); // a copy already
		}
	}
	return record;
}

/** Animations of sprites go on with the same frames, though these may have other numbers now. */
export function replaceAtlas(manager: SpriteManager, atlas: SpriteAtlas): void {
	const animations = manager.sprites.flatMap(listAnimations);
	for (const animation of animations) {
		Object.assign(animation, nameFrames(animation, ["from", "to"], manager.frameNames ?? []));
	}
	manager.atlas = atlas;
	findFrames(animations, Object.keys(atlas.frames));
}

/**
 * Creates the sprites in the record of a sprite manager node; null when there are none. Returns immediately. Sprites of an atlas
 * appear once it is loaded; if that fails, they stay invisible, and are saved unchanged.
 */
export function readSpriteManager(
	node: PlainRecord,
	scene: Scene,
	rootUrl: string,
	report: (error: Error) => void = ({ message }) => console.error(`The atlas of "${node.name}" can't be loaded: ${message}`),
): SpriteManager | null {
	const stored: PlainRecord | null = node.spriteManager ?? null;
	if (!stored) {
		return null;
	}
	// Scripts look for it by the name in the scene tree. Its own is the one that it was created with.
	const manager = SpriteManager.Parse({ ...stored, name: node.name }, scene, rootUrl);
	for (const [index, sprite] of manager.sprites.entries()) {
		const { uniqueId, metadata } = stored.sprites[index];
		sprite.uniqueId = uniqueId ?? sprite.uniqueId;
		sprite.metadata = metadata ? CopyRecord(metadata) : null;
	}
	if (node.atlasJsonRelativePath) {
		manager.atlas = { frames: {} };
		loadSpriteAtlas(ResolveUrl(node.atlasJsonRelativePath, rootUrl)).then((atlas) => replaceAtlas(manager, atlas), report);
	}
	return manager;
}
