/**
 * The add commands that every menu shows, without their actions: the main process builds the native menu from them,
 * the windows bind them to the scene.
 */
export interface CommandItem {
	text: string;
	label: string;
	key: string;
	/** How the native menu names the command when it asks a window to run it. */
	channelKey: string;
}

function item(channelKey: string, text: string, thing: string): CommandItem {
	return { text, label: `Add a new ${thing} to the scene`, key: `add-${channelKey}`, channelKey };
}

export const nodeCommandItems = {
	transformNode: item("transform-node", "Transform Node", "transform node"),
};

export const meshCommandItems = {
	box: item("box-mesh", "Box Mesh", "box mesh"),
	plane: item("plane-mesh", "Plane Mesh", "plane mesh"),
	ground: item("ground-mesh", "Ground Mesh", "ground mesh"),
	sphere: item("sphere-mesh", "Sphere Mesh", "sphere mesh"),
	capsule: item("capsule-mesh", "Capsule Mesh", "capsule mesh"),
	cylinder: item("cylinder-mesh", "Cylinder Mesh", "cylinder mesh"),
	torus: item("torus-mesh", "Torus Mesh", "torus mesh"),
	torusKnot: item("torus-knot-mesh", "Torus Knot Mesh", "torus knot mesh"),
	skybox: item("skybox-mesh", "Skybox Mesh", "skybox mesh"),
	emptyMesh: item("empty-mesh", "Empty Mesh", "empty mesh"),
};

export const lightCommandItems = {
	pointLight: item("point-light", "Point Light", "point light"),
	directionalLight: item("directional-light", "Directional Light", "directional light"),
	spotLight: item("spot-light", "Spot Light", "spot light"),
	hemisphericLight: item("hemispheric-light", "Hemispheric Light", "hemispheric light"),
};

export const cameraCommandItems = {
	freeCamera: item("free-camera", "Free Camera", "free camera"),
	arcRotateCamera: item("arc-rotate-camera", "Arc Rotate Camera", "arc-rotate camera"),
};

/** The groups in the order of the menus, which part them by separators. */
export const addCommandGroups: Record<string, CommandItem>[] = [nodeCommandItems, meshCommandItems, lightCommandItems, cameraCommandItems];
