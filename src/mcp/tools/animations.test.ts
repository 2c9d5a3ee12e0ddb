/*
 * Pins down that a speed given to play_animation_group holds for that one call, after which the
 * group's own ratio applies again.
 */
import { Animation, AnimationGroup, TransformNode } from "korvale";
import { expect, test, vi } from "vitest";
import { createSelectingEditor } from "../../../tests/support/selecting-editor.ts";
import type { Editor } from "../../editor/main.tsx";
import { animationsHandlers } from "./animations.ts";

vi.mock("desktop-shell/page", () => import("../../../tests/support/file-shell.ts"));

test("a group plays at its own speed, unless another is asked for", () => {
	const { editor, scene } = createSelectingEditor();
	const animation = new Animation("turn", "rotation.y", 60, Animation.ANIMATIONTYPE_FLOAT);
	animation.setKeys([0, 60].map((frame) => ({ frame, value: frame })));
	const group = new AnimationGroup("Mill", scene);
	group.addTargetedAnimation(animation, new TransformNode("mill", scene));
	group.speedRatio = 3;
	const play = (speed?: number) => {
		animationsHandlers.play_animation_group(scene, { name: "Mill", speed }, { editor: editor as Editor });
		return group.speedRatio;
	};
	// Playing at 2 leaves speedRatio at 2 on the group, so the third call gets 3 only if the
	// earlier playback is undone before the default is read.
	expect([play(), play(2), play()]).toEqual([3, 2, 3]);
});
