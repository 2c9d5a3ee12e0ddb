/*
 * Guards for the two particle system classes, singly or together, and for the particle set's mesh,
 * which also counts as an abstract mesh.
 */
import type { AbstractMesh, PlainRecord } from "korvale";
import { ofClass } from "./class-name.ts";
import type { OwnKind } from "./own-kinds.ts";

export const isParticleSystem = ofClass<PlainRecord>("ParticleSystem");
export const isGPUParticleSystem = ofClass<PlainRecord>("GPUParticleSystem");
export const isAnyParticleSystem = ofClass<PlainRecord>("ParticleSystem", "GPUParticleSystem");
export const isNodeParticleSystemSetMesh = ofClass<OwnKind<"NodeParticleSystemSetMesh", AbstractMesh>>("NodeParticleSystemSetMesh");
