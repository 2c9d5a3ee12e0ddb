/*
 * Guards for sprites and two kinds of sprite nodes; the nodes count as transform nodes, a Sprite
 * doesn't.
 */
import type { Sprite, TransformNode } from "korvale";
import { ofClass } from "./class-name.ts";
import type { OwnKind } from "./own-kinds.ts";

export const isSprite = ofClass<Sprite>("Sprite");
export const isSpriteMapNode = ofClass<OwnKind<"SpriteMapNode", TransformNode>>("SpriteMapNode");
export const isSpriteManagerNode = ofClass<OwnKind<"SpriteManagerNode", TransformNode>>("SpriteManagerNode");
