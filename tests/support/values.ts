import { Animation, listNames, MeshBuilder, PBRMaterial, Quaternion, type Scene, Texture } from "korvale";

// For tests that compare whole objects: copies with their sources, or what was loaded with what was saved. Values are read
// from the objects themselves, so that a field that somebody adds is looked at without a line here.

/** Tell of the moment, or of whom the object belongs to; none of them is a choice of the user. */
const passing =
	/^(_.*|.*[vV]ersion|on[A-Z].*Observable|doNotSerialize|reservedDataStore|isCube|loadingError|delayLoad.*|parent|physics.*|camera(Direction|Rotation)|renderList.*)$/;

/** What can be written: fields of its own, and pairs of `get` and `set`. */
function propertiesOf(object: object): string[] {
	const names = new Set(Object.keys(object).filter((name) => !passing.test(name)));
	for (let type = Object.getPrototypeOf(object); type && type !== Object.prototype; type = Object.getPrototypeOf(type)) {
		for (const [name, { get, set }] of Object.entries(Object.getOwnPropertyDescriptors(type))) {
			if (get && set && !passing.test(name)) {
				names.add(name);
			}
		}
	}
	return [...names].sort();
}

function show(value: unknown, isTop = false): unknown {
	if (typeof value !== "object" || value === null) {
		return value;
	}
	if (Array.isArray(value) || ArrayBuffer.isView(value)) {
		return Array.from(value as ArrayLike<unknown>, (item) => show(item));
	}
	const { getClassName, name, id } = value as { getClassName?(): string; name?: string; id?: string };
	if (!isTop && getClassName && (name || id)) {
		return `${getClassName.call(value)} ${name || id}`;
	}
	const all = value as Record<string, unknown>;
	return Object.fromEntries(propertiesOf(value).map((key) => [key, show(all[key])]));
}

/** All that can be written of an object, for comparisons. Through JSON, for which 0 and -0 are one. */
export const showValues = (object: object): Record<string, unknown> => JSON.parse(JSON.stringify(show(object, true)));

/** For what is null or empty at first. */
const firstValues: [name: RegExp, make: (scene: Scene) => unknown][] = [
	[/^metadata$/, () => ({ note: ["kept"] })],
	[/^animations$/, () => [new Animation("turn", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT)]],
	[/^animationRanges$/, () => [{ name: "walk", from: 1, to: 2 }]],
	[/Texture$/, (scene) => new Texture("/assets/wood.png", scene)],
	[/^rotationQuaternion$/, () => new Quaternion(0.5, 0.5, 0.5, 0.5)],
	[/^material$/, (scene) => new PBRMaterial("own", scene)],
	[/Meshes$/, (scene) => [MeshBuilder.CreateBox("lit", {}, scene)]],
	[
		/^ortho|Limit$|^sideOrientation$|^transparencyMode$|^subdivisionsY$|^weight$|^metallic$|^roughness$|^shadowM..Z$|^unitsPerMeter$/,
		() => 0,
	],
];

const isEmpty = (value: unknown) => value === null || (Array.isArray(value) && value.length === 0);

/** Gives everything that can be written a value that it doesn't have by itself. */
export function changeValues(target: object, scene: Scene): void {
	const values = target as Record<string, unknown>;
	for (const key of propertiesOf(target)) {
		const value = values[key];
		if (typeof value === "number") {
			values[key] = value === Number.MAX_VALUE || value === 0x0fffffff ? 77 : value + 0.5;
		} else if (typeof value === "boolean") {
			values[key] = !value;
		} else if (isEmpty(value)) {
			values[key] = firstValues.find(([name]) => name.test(key))?.[1](scene) ?? value;
		} else if (typeof value === "object" && value !== null && !Array.isArray(value) && !("uniqueId" in value)) {
			changeValues(value, scene);
		}
	}
}

/** How a scene is drawn and played at the moment. */
const passingSceneValues =
	/^(autoClear|clipPlane|clonesParticles|forceWireframe|keepsShadowsCurrent|activeCamera|isStill|isUnseen|constantAnimationDeltaTime|shutter|useConstant.*|useRightHandedSystem|uniqueId|pick.*|pointer.|(animations|lights|particles|postProcesses|renderTargets|shadows|textures)Enabled)$/;

/** The settings of the scene itself, without its objects. */
export const showSceneValues = (scene: Scene) =>
	Object.fromEntries(
		Object.entries(showValues(scene)).filter(([name]) => !passingSceneValues.test(name) && ![...listNames, "rootNodes"].includes(name)),
	);
