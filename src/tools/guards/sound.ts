/*
 * Recognises sound nodes by their exact reported class name.
 */
import type { TransformNode } from "korvale";
import { ofClass } from "./class-name.ts";
import type { OwnKind } from "./own-kinds.ts";

export const isSoundNode = ofClass<OwnKind<"SoundNode", TransformNode>>("SoundNode");
