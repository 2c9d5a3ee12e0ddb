import { BufferAttribute, Group, InstancedBufferGeometry, Mesh, type NodeMaterial } from "three/webgpu";
import { noteChange } from "../changes.ts";
import type { Value } from "../shaderWords.ts";
import { isSameLook, makeQuadMaterial, type Quad, type QuadLook } from "./quadShader.ts";

/** Each copy of it becomes a square of its own in the shader. */
export function makeSquare(): InstancedBufferGeometry {
	const geometry = new InstancedBufferGeometry();
	geometry.setAttribute("position", new BufferAttribute(new Float32Array([-0.5, -0.5, 0, 0.5, -0.5, 0, 0.5, 0.5, 0, -0.5, 0.5, 0]), 3));
	geometry.setIndex([0, 1, 2, 0, 2, 3]);
	return geometry;
}

interface Pass {
	mesh: Mesh<InstancedBufferGeometry, NodeMaterial>;
	look: QuadLook;
	picture: Value | null;
}

/** The same squares, drawn over each other in as many ways as a blend mode takes. */
export class QuadPasses {
	readonly drawn = new Group();
	private readonly passes: Pass[] = [];
	private readonly readQuad: () => Quad;

	constructor(readQuad: () => Quad) {
		this.readQuad = readQuad;
	}

	show(geometry: InstancedBufferGeometry, count: number, looks: readonly QuadLook[]): void {
		geometry.instanceCount = count;
		for (const pass of this.passes.splice(looks.length)) {
			this.forget(pass);
		}
		for (const [index, look] of looks.entries()) {
			let pass = this.passes[index];
			if (!pass || !isSameLook(pass.look, look)) {
				if (pass) {
					this.forget(pass);
				}
				pass = this.make(geometry, look);
				this.passes[index] = pass;
			} else if (pass.picture && look.picture && pass.picture.value !== look.picture) {
				pass.picture.value = look.picture;
				noteChange();
			}
			pass.mesh.geometry = geometry;
			pass.mesh.visible = count > 0;
		}
	}

	private make(geometry: InstancedBufferGeometry, look: QuadLook): Pass {
		const { material, picture } = makeQuadMaterial(look, this.readQuad());
		const mesh = new Mesh(geometry, material);
		mesh.frustumCulled = mesh.matrixAutoUpdate = false;
		this.drawn.add(mesh);
		return { mesh, look, picture };
	}

	private forget({ mesh }: Pass): void {
		this.drawn.remove(mesh);
		mesh.material.dispose();
	}

	dispose(): void {
		for (const pass of this.passes.splice(0)) {
			this.forget(pass);
		}
	}
}
