export * from "./layer.ts";
export * from "./selectionOutlineLayer.ts";
