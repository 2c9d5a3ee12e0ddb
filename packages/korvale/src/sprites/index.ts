import "./pickSprite.ts";

export { Sprite } from "./sprite.ts";
export { type SheetCell, type SpriteAtlas, SpriteManager } from "./spriteManager.ts";
