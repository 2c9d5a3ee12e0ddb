import { CreateRandomTexture, type RawTexture, type Scene } from "korvale";

/** One of the two from which a GPU particle system takes all chance. */
export const createGpuParticleSystemRandomTexture = (size: number, scene: Scene): RawTexture => CreateRandomTexture(size, scene);
