import type { PBRMaterial } from "korvale";

interface Channels {
	useRoughnessFromMetallicTextureAlpha: boolean;
	useRoughnessFromMetallicTextureGreen: boolean;
}

/** From which channel of its metallic texture a material takes the roughness, for the inspector. */
export class RoughnessChannel {
	constructor(private readonly _material: PBRMaterial) {}

	get channels(): Channels {
		const { useRoughnessFromMetallicTextureAlpha, useRoughnessFromMetallicTextureGreen } = this._material;
		return { useRoughnessFromMetallicTextureAlpha, useRoughnessFromMetallicTextureGreen };
	}

	set channels(channels: Channels) {
		Object.assign(this._material, channels);
	}

	/** Alpha, which new materials use, would win. */
	withGreen(isUsed: boolean): Channels {
		const { useRoughnessFromMetallicTextureAlpha: alpha } = this._material;
		return { useRoughnessFromMetallicTextureAlpha: alpha && !isUsed, useRoughnessFromMetallicTextureGreen: isUsed };
	}
}
