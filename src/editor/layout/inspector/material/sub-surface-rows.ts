/*
 * Provides the sub-surface rows of a PBR material: a switch that opens them, and the rows
 * themselves, bound to the material's sub-surface configuration. The material has no single flag
 * for this, so the switch combines its two effect flags with a set of opened configurations kept
 * in this module.
 */
import type { PBRMaterial, SubSurfaceConfiguration } from "korvale";
import { noteOtherEdit } from "../../../../tools/undoredo.ts";
import { on, type Row } from "../../../fields/row-kinds.ts";
import { sceneOf } from "./common-rows.ts";

/** Materials whose rows were opened before any of the effects was enabled. */
const opened = new WeakSet<SubSurfaceConfiguration>();

/** Shows the rows for light inside a surface. When it is switched off, these effects are disabled. */
class SubSurfaceSwitch {
	/**
	 * Holds no state of its own, so a new instance for each access gives the same answer.
	 */
	constructor(private readonly _material: PBRMaterial) {}

	get isEnabled(): boolean {
		const { subSurface } = this._material;
		// Enabled effects open the rows by themselves, even if nobody used the switch for this
		// material.
		return opened.has(subSurface) || subSurface.isRefractionEnabled || subSurface.isTranslucencyEnabled;
	}

	set isEnabled(isEnabled: boolean) {
		const { subSurface } = this._material;
		if (isEnabled) {
			// Nothing on the material changes here, so no edit is noted.
			opened.add(subSurface);
		} else {
			// All three must be cleared, since any one left would keep the getter true and the
			// rows open.
			opened.delete(subSurface);
			subSurface.isRefractionEnabled = false;
			subSurface.isTranslucencyEnabled = false;
			// The switch row is marked `noUndoRedo`, so the change to the material is reported
			// from here.
			noteOtherEdit({ isShown: true, object: this._material });
		}
	}
}

const rows: Row<SubSurfaceConfiguration>[] = [
	{ kind: "color", label: "Tint", property: "tintColor" },
	{
		kind: "texture",
		label: "Thickness Texture",
		property: "thicknessTexture",
		scene: sceneOf,
		rows: [
			{ kind: "switch", label: "Use Mask From Thickness Texture", property: "useMaskFromThicknessTexture" },
			{ kind: "number", label: "Minimum Thickness", property: "minimumThickness", min: 0 },
			{ kind: "number", label: "Maximum Thickness", property: "maximumThickness", min: 0 },
		],
	},
	{
		kind: "block",
		title: "Refraction",
		rows: [
			{ kind: "switch", label: "Enabled", property: "isRefractionEnabled" },
			{
				kind: "number",
				label: "Intensity",
				property: "refractionIntensity",
				min: 0,
				// Hides the value while refraction is off; the number itself is kept.
				when: ({ isRefractionEnabled }) => isRefractionEnabled,
			},
			{
				kind: "number",
				label: "Index of Refraction",
				property: "indexOfRefraction",
				min: 0,
				when: ({ isRefractionEnabled }) => isRefractionEnabled,
			},
		],
	},
	{
		kind: "block",
		title: "Translucency",
		rows: [
			{ kind: "switch", label: "Enabled", property: "isTranslucencyEnabled" },
			{
				kind: "number",
				label: "Intensity",
				property: "translucencyIntensity",
				min: 0,
				when: ({ isTranslucencyEnabled }) => isTranslucencyEnabled,
			},
		],
	},
];

/**
 * The second entry yields null while the switch is off, so there is no configuration to edit.
 */
export const subSurfaceRows: Row<PBRMaterial>[] = [
	on((material) => new SubSurfaceSwitch(material), [{ kind: "switch", label: "Enabled", property: "isEnabled", noUndoRedo: true }]),
	on((material) => (new SubSurfaceSwitch(material).isEnabled ? material.subSurface : null), rows),
];
