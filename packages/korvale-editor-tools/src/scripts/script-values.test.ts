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
} from "korvale";
import { expect, test } from "vitest";
import { setLinkOfAnimationGroup } from "../animation/find-group.ts";
import { makeScriptValue } from "./script-values.ts";

test("of animation groups with one name, a script gets those that move its own character", () => {
	const scene = new Scene(new NullEngine());
	const addCharacter = (name: string, moved: "joint" | "bone" | "shape") => {
		const [root, joint, skin] = [
			new TransformNode(name, scene),
			new TransformNode("joint", scene),
			MeshBuilder.CreateBox("skin", {}, scene),
		];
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
	const find = (object: object) =>
		makeScriptValue({ type: "entity", value: "walk" }, { scene, object, rootUrl: "", configuration: undefined });
	for (const { group, objects } of characters) {
		expect(objects.map(find)).toEqual([group, group, group]);
	}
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
	const find = (object: object) =>
		makeScriptValue({ type: "entity", value: "open" }, { scene, object, rootUrl: "", configuration: undefined });
	expect([level, door!].map(find)).toEqual([linked, linked]);
	const own = addOpening(gate!);
	expect([level, gate!, scene, door!].map(find)).toEqual([own, own, own, linked]);
});
