/*
 * Guards for vectors, quaternions and colours by exact reported name, so a Color4 doesn't pass as
 * a Color3.
 */
import type { Color3, Color4, Quaternion, Vector2, Vector3 } from "korvale";
import { ofClass } from "./class-name.ts";

export const isVector2 = ofClass<Vector2>("Vector2");
export const isVector3 = ofClass<Vector3>("Vector3");
export const isQuaternion = ofClass<Quaternion>("Quaternion");
export const isColor3 = ofClass<Color3>("Color3");
export const isColor4 = ofClass<Color4>("Color4");
