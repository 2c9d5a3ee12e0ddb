/*
 * Checks which value a script property starts with, in two stages. A table of plain values goes
 * through `chooseScriptValue`, which weighs the saved value against the script's own and the usual
 * one. The other tests build small scenes on a `NullEngine` and pass a group name to
 * `makeScriptValue`, asking on behalf of different objects, because several animation groups share
 * that name and the asking object decides which one is returned.
 */
import {
	Animation,
	AnimationGroup,
	Bone,
	MeshBuilder,
	MorphTarget,
	MorphTargetManager,
	NullEngine,
	Scene,
	Skeleton,
	TransformNode,
	Vector3,
} from "korvale";
import { expect, test } from "vitest";
import { setLinkOfAnimationGroup } from "../animation/find-group.ts";
import { chooseScriptValue, makeScriptValue } from "./script-values.ts";
import type { VisibleInInspectorConfiguration } from "./visible-in-inspector.ts";

/**
 * No node in these scenes is called "walk" or "open", so the lookup by id finds nothing and goes
 * on to animation groups.
 */
const configuration = { type: "entity", entityType: "animationGroup" } as const;

/** [type and options, what the script sets, what a user has set, what the property starts with] */
const cases: [configuration: object, own: unknown, saved: unknown, expected: unknown][] = [
	[{ type: "boolean" }, true, false, false],
	[{ type: "boolean" }, true, null, true],
	[{ type: "number", min: 1 }, undefined, undefined, 1],
	[{ type: "number", max: 5 }, undefined, undefined, 5],
	[{ type: "number" }, 7, 0, 0],
	[{ type: "string" }, "a", "", ""],
	[{ type: "vector2", min: 2 }, undefined, undefined, [2, 2]],
	[{ type: "vector3" }, [1, 2, 3], [9], [9, 2, 3]],
	[{ type: "vector3" }, new Vector3(1, 2, 3), [null, 9, null], [1, 9, 3]],
	[{ type: "color3" }, undefined, null, [1, 1, 1]],
	[{ type: "color4" }, [0, 0], undefined, [0, 0, 1, 1]],
	[{ type: "keymap" }, 32, undefined, 32],
	[{ type: "entity", entityType: "node" }, "any", undefined, null],
	[{ type: "texture" }, undefined, { name: "a.png" }, { name: "a.png" }],
	[{ type: "asset", assetType: "json" }, "any", "assets/a.json", "assets/a.json"],
	// The property was of another type when its value was saved.
	[{ type: "number" }, 2, "fast", 2],
	[{ type: "vector2" }, undefined, 5, [0, 0]],
	[{ type: "asset", assetType: "json" }, undefined, { name: "a.png" }, null],
	[{ type: "texture" }, undefined, "assets/a.json", null],
	[{ type: "texture" }, undefined, [1, 1, 1], null],
	// The script's own value is none of this type, or isn't known.
	[{ type: "number", min: 1 }, "fast", [0, 0, 0], Number.NaN],
	[{ type: "vector2" }, Number.NaN, undefined, [Number.NaN, Number.NaN]],
	[{ type: "string" }, () => 1, undefined, ""],
];

test.each(cases)("%o, at first %o, with %o saved, starts with %o", (configuration, own, saved, expected) => {
	// The rows list the script's value before the saved one, but the function takes the saved one
	// first. A saved 0 beats 7 because just null and undefined count as unset, and `toEqual`
	// accepts NaN as equal to NaN.
	expect(chooseScriptValue(configuration as VisibleInInspectorConfiguration, saved, own)).toEqual(expected);
});

test("of animation groups with one name, a script gets those that move its own character", () => {
	const scene = new Scene(new NullEngine());
	const addCharacter = (name: string, moved: "joint" | "bone" | "shape") => {
		const [root, joint, skin] = [
			new TransformNode(name, scene),
			new TransformNode("joint", scene),
			MeshBuilder.CreateBox("skin", {}, scene),
		];
		// Joint and skin are siblings, so a search that starts at one reaches the other by
		// climbing to the root.
		joint.parent = skin.parent = root;
		skin.skeleton = new Skeleton("bones", name, scene);
		skin.morphTargetManager = new MorphTargetManager(scene);
		skin.morphTargetManager.addTarget(MorphTarget.FromMesh(skin, "smile"));
		const group = new AnimationGroup("walk", scene);
		const turn = new Animation("turn", "rotation.y", 30, Animation.ANIMATIONTYPE_FLOAT);
		const parts = { joint, bone: new Bone("bone", skin.skeleton), shape: skin.morphTargetManager.getTarget(0) };
		group.addTargetedAnimation(turn, parts[moved]);
		return { group, objects: [root, joint, skin] };
	};
	const characters = [
		addCharacter("robot", "joint"),
		addCharacter("knight", "bone"),
		addCharacter("mage", "bone"),
		addCharacter("mask", "shape"),
	];
	const find = (object: object) => makeScriptValue("walk", { scene, object, rootUrl: "", configuration });
	for (const { group, objects } of characters) {
		// For the robot's skin, the skin's own subtree lacks the animated joint, so the search
		// moves up to the root, whose subtree has it. For the knight's joint, the root leads to
		// the skin and its bones.
		expect(objects.map(find)).toEqual([group, group, group]);
	}
	// Neither the scene nor the unparented door has an animated part near it, so the first group
	// of that name is the fallback.
	expect([scene, new TransformNode("door", scene)].map(find)).toEqual([characters[0]!.group, characters[0]!.group]);
});

test("a script gets the scene's own animation group before those of links, and within a link the group that came with it", () => {
	const scene = new Scene(new NullEngine());
	const level = new TransformNode("level", scene);
	const [link, door, gate] = ["link", "door", "gate"].map((name) => new TransformNode(name, scene));
	link!.metadata = { isSceneLink: true };
	link!.parent = level;
	door!.parent = link!;
	const addOpening = (node: TransformNode) => {
		const group = new AnimationGroup("open", scene);
		group.addTargetedAnimation(new Animation("turn", "rotation.y", 30, Animation.ANIMATIONTYPE_FLOAT), node);
		return group;
	};
	const linked = addOpening(door!);
	setLinkOfAnimationGroup(linked, "link");
	const find = (object: object) => makeScriptValue("open", { scene, object, rootUrl: "", configuration });
	// A single candidate is returned without comparing distances, so the level gets the linked
	// group too.
	expect([level, door!].map(find)).toEqual([linked, linked]);
	const own = addOpening(gate!);
	// The linked door is also below the level, so nearness alone would give the level `linked`;
	// the scene's own group has to come first. For the door inside the link both groups are
	// candidates, and nearness picks `linked`.
	expect([level, gate!, scene, door!].map(find)).toEqual([own, own, own, linked]);
});
