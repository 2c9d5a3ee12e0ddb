import type { RenderTarget } from "three/webgpu";
import { type Material, PaintedMaterial } from "../../materials/index.ts";
import { drawAside } from "../drawAside.ts";
import type { Picture, PictureStep, Stage } from "../frame/picture.ts";
import type { PictureNumbers } from "../frame/pictureNumbers.ts";
import { MeshList } from "../scene/meshList.ts";
import { StandIns } from "../scene/standIns.ts";
import type { SeenValues } from "../seenValues.ts";
import { makePictureTarget } from "../textures/pictureTarget.ts";
import { MirrorCamera } from "./mirrorCamera.ts";

interface Mirror {
	readonly meshes: MeshList;
	readonly standIns: StandIns;
	readonly target: RenderTarget;
}

/** Draws what level surfaces mirror, such as water, before they are drawn themselves. */
export class Mirrors implements PictureStep {
	private readonly studio: Stage["studio"];
	private readonly camera = new MirrorCamera();
	private readonly mirrors = new Map<PaintedMaterial, Mirror>();

	constructor({ studio }: Stage) {
		this.studio = studio;
	}

	prepare({ scene }: Picture): void {
		const mirroring = scene.materials.filter(isMirror);
		for (const [material, mirror] of this.mirrors) {
			if (!mirroring.includes(material)) {
				this.forget(material, mirror);
			}
		}
		for (const material of mirroring) {
			this.open(material).meshes.set(material.mirror!.renderList!); // asked in `isMirror`
		}
	}

	describe(_picture: Picture, numbers: PictureNumbers): void {
		for (const { meshes } of this.mirrors.values()) {
			numbers.add(meshes.version);
		}
	}

	rests({ scene }: Picture, seen: SeenValues): boolean {
		for (const material of scene.materials) {
			if (!(material instanceof PaintedMaterial)) {
				continue;
			}
			seen.see(material, "mirror");
			if (material.mirror?.renderList) {
				seen.seeList(material.mirror, "renderList");
			}
		}
		return this.mirrors.size === 0;
	}

	isNeeded(): boolean {
		return this.mirrors.size > 0;
	}

	draw({ stage, scene, drawnCamera, width, height }: Picture): void {
		const { renderer } = this.studio;
		const { lights } = stage;
		for (const [material, mirror] of this.mirrors) {
			const wearer = scene.meshes.find((mesh) => mesh.material === material && mesh.isEnabled());
			if (!wearer) {
				continue;
			}
			const camera = this.camera.lookInto(wearer.getAbsolutePosition().y, drawnCamera);
			mirror.standIns.gather(stage.meshes.groups, mirror.meshes, ({ isShown }) => isShown);
			mirror.target.setSize(Math.ceil(width / 2), Math.ceil(height / 2));
			lights.sortFor(camera);
			drawAside(renderer, mirror.target, () => renderer.render(mirror.standIns.drawn, camera));
		}
		lights.sortFor(drawnCamera);
	}

	private open(material: PaintedMaterial): Mirror {
		let mirror = this.mirrors.get(material);
		if (!mirror) {
			mirror = { meshes: new MeshList(), standIns: new StandIns((surface) => surface), target: makePictureTarget() };
			this.mirrors.set(material, mirror);
			this.studio.textures.lend(material.mirror!, mirror.target.texture); // those without one aren't opened
		}
		return mirror;
	}

	private forget(material: PaintedMaterial, { standIns, target }: Mirror): void {
		this.mirrors.delete(material);
		this.studio.textures.takeBack(target.texture);
		standIns.dispose();
		target.dispose();
	}

	dispose(): void {
		for (const [material, mirror] of this.mirrors) {
			this.forget(material, mirror);
		}
	}
}

function isMirror(material: Material): material is PaintedMaterial {
	return material instanceof PaintedMaterial && (material.mirror?.renderList?.length ?? 0) > 0;
}
