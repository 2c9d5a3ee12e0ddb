/*
 * Shows the settings of one texture and edits them directly on that object, through fields bound
 * to its property names. The kind of texture decides what appears: images get everything but
 * "Invert Z", cube textures get gamma, inversion and coordinates, and the rest only their path.
 * Two sets of shared field options, `live` and `finished`, decide how the owner learns of an edit.
 */
import { BaseTexture, type Texture } from "korvale";
import { isCubeTexture, isHDRCubeTexture, isTexture } from "../../../tools/guards/texture.ts";
import { onSelectedAssetChanged } from "../../../tools/observables.ts";
import { getAssetPath } from "../../../tools/project-configuration.ts";
import { FieldRow } from "../field-row.tsx";
import { EditorInspectorListField } from "../list.tsx";
import { EditorInspectorNumberField } from "../number.tsx";
import { EditorInspectorSectionField } from "../section.tsx";
import { EditorInspectorSwitchField } from "../switch.tsx";

/**
 * Offered only for reflections.
 */
const coordinatesModes = [
	{ text: "Explicit", value: BaseTexture.EXPLICIT_MODE },
	{ text: "Spherical", value: BaseTexture.SPHERICAL_MODE },
	{ text: "Planar", value: BaseTexture.PLANAR_MODE },
	{ text: "Cubic", value: BaseTexture.CUBIC_MODE },
	{ text: "Projection", value: BaseTexture.PROJECTION_MODE },
	{ text: "Skybox", value: BaseTexture.SKYBOX_MODE },
	{ text: "Inversed Cubic", value: BaseTexture.INVCUBIC_MODE },
	{ text: "Equirectangular", value: BaseTexture.EQUIRECTANGULAR_MODE },
	{ text: "Fixed Equirectangular", value: BaseTexture.FIXED_EQUIRECTANGULAR_MODE },
	{ text: "Equirectangular Mirrored", value: BaseTexture.FIXED_EQUIRECTANGULAR_MIRRORED_MODE },
];
const samplingModes = [
	{ text: "Nearest", value: BaseTexture.NEAREST_SAMPLINGMODE },
	{ text: "Bilinear", value: BaseTexture.BILINEAR_SAMPLINGMODE },
	{ text: "Trilinear", value: BaseTexture.TRILINEAR_SAMPLINGMODE },
];
/**
 * Shared by the three axes, whose properties are put together as `wrapU`, `wrapV` and `wrapR`.
 */
const addressModes = [
	{ text: "Wrap", value: BaseTexture.WRAP_ADDRESSMODE },
	{ text: "Clamp", value: BaseTexture.CLAMP_ADDRESSMODE },
	{ text: "Mirror", value: BaseTexture.MIRROR_ADDRESSMODE },
];
/**
 * Rounds only on the way into the texture: 1.6 is stored as 2, and a stored value is shown as it
 * is.
 */
const wholeNumbers = { show: (stored: number) => stored, store: (shown: number) => Math.round(shown) };
/** Null until the user chooses, so that undo can restore that: the slot then uses its default. */
const gammaSpace = { show: (stored: boolean | null) => stored ?? true, store: (shown: boolean) => shown };

interface TextureSettingsProps {
	texture: BaseTexture;
	/** Others are drawn by the texture coordinates of their mesh. */
	isReflection?: boolean;
	/**
	 * Reaches every field here, since both sets of options carry it.
	 */
	noUndoRedo?: boolean;
	/**
	 * Called by way of `follow` for most fields, but for the numeric ones only when an edit is
	 * complete.
	 */
	onChange: () => void;
	/** After each complete edit. */
	settle?: () => void;
}

/** All settings of a texture, for the layer that its thumbnail opens. */
export function TextureSettings({ texture, isReflection, noUndoRedo, onChange, settle }: TextureSettingsProps) {
	// For switches and lists. `onChange` and `settle` are handed over separately, so the field
	// itself decides when to call each.
	const live = { object: texture, noUndoRedo, follow: onChange, settle };
	// Tells the owner of the change before settling. `settle` may be missing, but `onChange` still
	// has to be called.
	const settleAndTell = () => {
		onChange();
		settle?.();
	};
	// For number fields. There is no `follow`, so the owner hears nothing of the values in
	// between, only of the finished edit.
	const finished = { object: texture, noUndoRedo, settle: settleAndTell };
	const isImage = isTexture(texture);
	// Colour tables, for example, are none of these, and so get neither gamma nor coordinates.
	const hasCoordinates = isImage || isCubeTexture(texture) || isHDRCubeTexture(texture);
	// Read at each render and not followed, so a size that changes later appears with the next
	// render. Only images show it.
	const { width, height } = texture.getSize();
	return (
		<div className="flex flex-col gap-2">
			<EditorInspectorSectionField title="Common">
				{isImage && (
					<FieldRow label="Dimensions">
						<span className="text-muted-foreground">{`${width}x${height}`}</span>
					</FieldRow>
				)}
				<FieldRow label="Path">
					<TexturePath texture={texture} />
				</FieldRow>
				{hasCoordinates && <EditorInspectorSwitchField label="Gamma Space" property="_gammaSpace" convert={gammaSpace} {...live} />}
				{isImage && <EditorInspectorSwitchField label="Get Alpha From RGB" property="getAlphaFromRGB" {...live} />}
				{!isImage && hasCoordinates && <EditorInspectorSwitchField label="Invert Z" property="invertZ" {...live} />}
			</EditorInspectorSectionField>
			{isTexture(texture) && <ImageCoordinates edit={{ ...finished, object: texture }} />}
			{hasCoordinates && (
				<EditorInspectorSectionField title="Coordinates">
					<EditorInspectorNumberField label="Index" property="coordinatesIndex" step={1} min={0} convert={wholeNumbers} {...finished} />
					{isReflection && <EditorInspectorListField label="Mode" property="coordinatesMode" items={coordinatesModes} {...live} />}
				</EditorInspectorSectionField>
			)}
			{isImage && (
				<>
					<EditorInspectorSectionField title="Sampling">
						<EditorInspectorListField label="Mode" property="_samplingMode" items={samplingModes} {...live} />
					</EditorInspectorSectionField>
					<EditorInspectorSectionField title="Wrap">
						{["U", "V", "R"].map((axis) => (
							<EditorInspectorListField key={axis} label={`Wrap ${axis}`} property={`wrap${axis}`} items={addressModes} {...live} />
						))}
					</EditorInspectorSectionField>
				</>
			)}
		</div>
	);
}

/**
 * Builds two sections of two fields each. The property comes from the lower-case axis and the
 * title: "U" and "Scale" give `uScale`, "V" and "Offset" give `vOffset`. These exist on `Texture`
 * but not on every `BaseTexture`, hence the narrower type of `edit`.
 */
const ImageCoordinates = ({ edit }: { edit: { object: Texture; noUndoRedo?: boolean; settle: () => void } }) =>
	["Scale", "Offset"].map((title) => (
		<EditorInspectorSectionField key={title} title={title}>
			{["U", "V"].map((axis) => (
				<EditorInspectorNumberField key={axis} label={`${axis} ${title}`} property={`${axis.toLowerCase()}${title}`} {...edit} />
			))}
		</EditorInspectorSectionField>
	));

/** A click shows the file in the assets browser. */
function TexturePath({ texture: { name, url } }: { texture: BaseTexture }) {
	// An embedded image has no file to show, so this is plain text instead of a button. Its name
	// can be the whole data URL, of which the first 64 characters are enough.
	if (name.startsWith("data:") || url?.startsWith("data:")) {
		return <span className="truncate text-muted-foreground">{name.slice(0, 64)}</span>;
	}
	return (
		<button
			type="button"
			className="truncate text-left hover:underline"
			title={name}
			onClick={() => {
				// Looked up at the click, not while rendering. If the name leads to no path in the
				// project, the click does nothing.
				const path = getAssetPath(name);
				if (path) {
					onSelectedAssetChanged.notify(path);
				}
			}}
		>
			{name}
		</button>
	);
}
