/*
 * Prompts for a property of the given object, then either adds a track for it or shows one alert
 * that says why not. The object is only changed in the last branch, once every check has passed.
 */
import { getAnimationTypeForObject } from "korvale-editor-tools";
import { showAlert } from "../../../ui/dialog.tsx";
import { type AnimatedObject, addTrack } from "../../edits/animation-tracks.ts";
import { showAddTrackPrompt } from "../../timeline/add-track-prompt.tsx";
import { unanimatedName } from "../../timeline/animatable-properties.ts";
import { readAnimatedValue } from "../../timeline/animated-value.ts";

/**
 * Only the text of the alert. What is accepted depends on getAnimationTypeForObject, so the two
 * have to be changed together.
 */
const types = ["Number", "Vector2", "Vector3", "Quaternion", "Color3", "Color4"];

/** Asks for a property of the object, and animates it. */
export async function askForTrack(animatable: AnimatedObject): Promise<void> {
	const property = await showAddTrackPrompt(animatable);
	if (!property) {
		return;
	}
	const value = readAnimatedValue(animatable, property);
	// Only undefined counts as not found; null goes on to the checks below.
	if (value === undefined) {
		showAlert("Property not found", `The property to animate "${property}" was not found on the object.`);
	} else if (animatable.animations.some((track) => track.targetProperty === property)) {
		// Compares whole paths: a track on "position" doesn't block "position.x".
		showAlert("Property already animated", `The property "${property}" is already animated and cannot be animated twice.`);
	} else if (getAnimationTypeForObject(value) === null || property.split(".").includes(unanimatedName)) {
		// The excluded name is refused as any segment of the path, not just the last.
		showAlert(
			"Invalid property",
			<div>
				<div>The property "{property}" is not animatable.</div>
				<div>Only the following types are supported:</div>
				<ul className="list-disc pl-5">
					{types.map((type) => (
						<li key={type}>{type}</li>
					))}
				</ul>
			</div>,
			true,
		);
	} else {
		addTrack(animatable, property);
	}
}
