import { type BufferGeometry, Group, Mesh, type NodeMaterial } from "three/webgpu";
import { Vector3 } from "../../maths/vector3.ts";
import { noteChange } from "../changes.ts";
import type { Value } from "../tsl.ts";
import { isSameLook, makeQuadMaterial, type Quad, type QuadLook } from "./quadShader.ts";

interface Pass {
	mesh: Mesh<BufferGeometry, NodeMaterial>;
	look: QuadLook;
	texture: Value | null;
}

/** The same quads, drawn in as many passes as a blend mode takes. */
export class QuadPasses {
	readonly drawn = new Group();
	/** Their middle, in the scene's world: by it they are sorted among transparent objects, the farthest first. */
	readonly middle = new Vector3();
	private readonly passes: Pass[] = [];
	private readonly readQuad: (look: QuadLook) => Quad;

	constructor(readQuad: (look: QuadLook) => Quad) {
		this.readQuad = readQuad;
	}

	show(geometry: BufferGeometry, isVisible: boolean, looks: readonly QuadLook[]): void {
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
			} else if (pass.texture && look.texture && pass.texture.value !== look.texture) {
				pass.texture.value = look.texture;
				noteChange();
			}
			pass.mesh.geometry = geometry;
			pass.mesh.visible = isVisible;
			// Their shader doesn't use it, but three.js sorts by it.
			pass.mesh.matrixWorld.setPosition(this.middle.x, this.middle.y, -this.middle.z);
		}
	}

	private make(geometry: BufferGeometry, look: QuadLook): Pass {
		const { material, texture } = makeQuadMaterial(look, this.readQuad(look));
		const mesh = new Mesh(geometry, material);
		mesh.frustumCulled = mesh.matrixAutoUpdate = false;
		this.drawn.add(mesh);
		return { mesh, look, texture };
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
