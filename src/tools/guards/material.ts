/*
 * Guards that each accept a single material class by its exact reported name; a ShaderMaterial
 * passes none of them.
 */
import type { MultiMaterial, NodeMaterial, PBRMaterial, StandardMaterial } from "korvale";
import { ofClass } from "./class-name.ts";

export const isStandardMaterial = ofClass<StandardMaterial>("StandardMaterial");
export const isPBRMaterial = ofClass<PBRMaterial>("PBRMaterial");
export const isNodeMaterial = ofClass<NodeMaterial>("NodeMaterial");
export const isMultiMaterial = ofClass<MultiMaterial>("MultiMaterial");
