export * from "./selectionOutlineLayer.ts";
