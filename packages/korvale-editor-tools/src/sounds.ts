import { type PlainRecord, ResolveUrl, Sound, type TransformNode } from "korvale";

const nodeSounds = new WeakMap<object, Sound>();

/** The sound of a sound node, for scripts to play. Null when there is none, or its file is missing. */
export function getPlacedSound(node: object): Sound | null {
	return nodeSounds.get(node) ?? null;
}

/** Loads the sound of a sound node. It is played at the node's position, and disposed with it. */
export async function loadNodeSound(node: TransformNode, stored: PlainRecord, rootUrl: string): Promise<void> {
	const path: string = stored.soundRelativePath;
	const sound = await Sound.CreateAsync(path, ResolveUrl(path, rootUrl), node.getScene());
	if (node.isDisposed()) {
		sound.dispose();
		return;
	}
	node.onDisposeObservable.addOnce(() => sound.dispose());
	nodeSounds.set(node, sound);
	placeSound(sound, node, stored);
	// Animations name them as values of the node, as in the editor.
	Object.defineProperties(node, {
		volume: {
			get: () => sound.volume,
			set: (volume: number) => {
				sound.volume = volume;
			},
		},
		maxDistance: {
			get: () => sound.spatial?.maxDistance,
			set: (distance: number) => {
				if (sound.spatial) {
					sound.spatial.maxDistance = distance;
				}
			},
		},
	});
}

/** Lets a sound be heard from its node, as the values say that are saved with that. */
export function placeSound(sound: Sound, node: TransformNode, values: PlainRecord): void {
	sound.volume = values.volume ?? sound.volume;
	sound.isSpatial = values.isSpatial ?? true;
	const { spatial } = sound;
	if (spatial) {
		spatial.attach(node);
		spatial.maxDistance = values.maxDistance ?? spatial.maxDistance;
		spatial.panningModel = values.panningModel ?? spatial.panningModel;
		spatial.distanceModel = values.distanceModel ?? spatial.distanceModel;
	}
}
