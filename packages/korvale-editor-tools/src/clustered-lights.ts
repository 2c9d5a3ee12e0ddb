import { ClusteredLightContainer, type PlainRecord } from "korvale";

// Each scene has one container of clustered lights, which whoever opens it creates. Files of scenes and games hold its settings.

const { serializedFields } = ClusteredLightContainer;
const fields = Object.keys(serializedFields) as (keyof typeof serializedFields)[];

export const serializeClusterSettings = (container: ClusteredLightContainer): PlainRecord => ({
	...Object.fromEntries(fields.map((name) => [name, container[name]])),
	isEnabled: container.isEnabled(false),
});

/** The container keeps its values for missing settings. Older files don't tell whether it is enabled. */
export function applyClusterSettings(container: ClusteredLightContainer, settings: PlainRecord): void {
	for (const name of fields) {
		container[name] = settings[name] ?? container[name];
	}
	container.setEnabled(settings.isEnabled ?? container.isEnabled(false));
}
