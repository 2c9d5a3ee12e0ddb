/*
 * Guards for scenes and for scene link nodes, which are also transform nodes.
 */
import type { Scene, TransformNode } from "korvale";
import { ofClass } from "./class-name.ts";
import type { OwnKind } from "./own-kinds.ts";

export const isScene = ofClass<Scene>("Scene");
export const isSceneLinkNode = ofClass<OwnKind<"SceneLinkNode", TransformNode>>("SceneLinkNode");
