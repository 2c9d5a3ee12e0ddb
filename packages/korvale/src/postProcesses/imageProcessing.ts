import { ImageProcessingConfiguration } from "../materials/imageProcessingConfiguration.ts";
import { Color4 } from "../maths/color.ts";

/** Colour curves of an image, all of it or by brightness. Hues in degrees, all else from -100 to 100. */
export class ColorCurves {
	globalHue = 30;
	globalDensity = 0;
	globalExposure = 0;
	globalSaturation = 0;
	highlightsHue = 30;
	highlightsDensity = 0;
	highlightsExposure = 0;
	highlightsSaturation = 0;
	midtonesHue = 30;
	midtonesDensity = 0;
	midtonesExposure = 0;
	midtonesSaturation = 0;
	shadowsHue = 30;
	shadowsDensity = 0;
	shadowsExposure = 0;
	shadowsSaturation = 0;
}

/** From linear colours to what a screen shows (tone mapping, vignette), for the whole view. */
export class ImageProcessing extends ImageProcessingConfiguration {
	vignetteWeight = 1.5;
	/** Its alpha says how much of it the corners take. */
	vignetteColor = new Color4(0, 0, 0, 1);
	colorCurves: ColorCurves | null = new ColorCurves();

	/** For callers that know the values below this name. */
	get imageProcessingConfiguration(): this {
		return this;
	}
}
