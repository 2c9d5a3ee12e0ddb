import "./pickSprite.ts";

export { Sprite } from "./sprite.ts";
export { type SheetCell, type SpriteAtlas, SpriteManager } from "./spriteManager.ts";
export { SpriteMap, type SpriteMapAtlas, type SpriteMapOptions, TileBuffer } from "./spriteMap.ts";
