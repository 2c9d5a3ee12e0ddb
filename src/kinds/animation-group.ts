import { AnimationGroup, AnimationTargets, type PlainRecord, type Scene } from "korvale";
import { listShown } from "../tools/scene/contents.ts";
import { getObjectKey } from "../ui/object-key.ts";
import { fileForEach } from "./files/file-for-each.ts";
import { rememberMissingElements } from "./files/missing-references.ts";
import type { SceneLoading } from "./files/scene-file-kind.ts";
import type { ObjectKind } from "./kind.ts";

/** A group of which no object exists is dropped. `targets`: for all that are read together. */
export function readAnimationGroup(record: PlainRecord, scene: Scene, targets?: AnimationTargets): AnimationGroup | null {
	const group = AnimationGroup.Parse(record, scene, "", targets);
	group.uniqueId = record.uniqueId ?? group.uniqueId;
	group.doNotSerialize = record.doNotSerialize ?? false;
	if (group.targetedAnimations.length === 0) {
		group.dispose();
		return null;
	}
	const present = new Set(group.targetedAnimations.map(({ target }) => (target as { id?: string }).id));
	const isFound = ({ targetId }: PlainRecord) => present.has(targetId);
	rememberMissingElements<PlainRecord>(group, record.targetedAnimations, isFound, (saved) => saved.targetedAnimations);
	return group;
}

function writeAnimationGroup(group: AnimationGroup, describeRecording?: Parameters<AnimationGroup["serialize"]>[0]): PlainRecord {
	const record = group.serialize(describeRecording);
	record.uniqueId = group.uniqueId;
	if (group.doNotSerialize) {
		record.doNotSerialize = true;
	}
	return record;
}

/** How the file names of groups with this name begin. */
function toEntryStart(name: string): string {
	// biome-ignore lint/suspicious/noControlCharactersInRegex: no file system takes them
	const safeName = name.replace(/[\u0000-\u001f<>:"/\\|?*]/g, "_").replace(/^\.+/, "_");
	// File systems limit the bytes of a name. A character cut in half would come back as another one, and the file would not be
	// recognised.
	const bytes = new Uint8Array(200);
	const { written } = new TextEncoder().encodeInto(safeName.slice(0, 100), bytes);
	return `${new TextDecoder().decode(bytes.subarray(0, written))}_`;
}

/** Groups may have equal names; the number keeps their files apart. */
const getEntry = ({ name, uniqueId }: AnimationGroup): string => `${toEntryStart(name)}${uniqueId}.json`;

/** Whether a file of a scene may hold a group of this name. Others may call theirs as they like. */
export const mayBeFileOf = (entry: string, name: string): boolean => entry.startsWith(toEntryStart(name)) || !/_\d+\.json$/.test(entry);

/** What groups were called before they were renamed, since the last save. Files may still refer to them by these names. */
const previousNames = new WeakMap<AnimationGroup, Set<string>>();

/** They are forgotten with it. */
export function takePreviousNames(group: AnimationGroup): string[] {
	const names = [...(previousNames.get(group) ?? [])].filter((name) => name !== group.name);
	previousNames.delete(group);
	return names;
}

export function renameAnimationGroup(group: AnimationGroup, name: string): void {
	previousNames.set(group, new Set([...(previousNames.get(group) ?? []), group.name]));
	group.name = name;
}

const loadedTargets = new WeakMap<SceneLoading, AnimationTargets>();

export const animationGroup: ObjectKind<AnimationGroup> = {
	classNames: ["AnimationGroup"],
	list: (scene) => listShown(scene, "animationGroups"),
	file: fileForEach({
		folder: "animationGroups",
		words: "animation group",
		async startLoading(loading) {
			loadedTargets.set(loading, new AnimationTargets(loading.scene));
			return undefined;
		},
		read: (record, loading) => readAnimationGroup(record, loading.scene, loadedTargets.get(loading)),
		write: (group) => writeAnimationGroup(group),
		summarize: (group) => JSON.stringify(writeAnimationGroup(group, getObjectKey)),
		getEntry,
		isDense: true,
	}),
};
