import { Quaternion } from "@korvale/core/Maths/math";
import type { Mesh } from "@korvale/core/Meshes/mesh";

export function onStart(mesh: Mesh): void {
    // Do something when the script is loaded
}

export function onUpdate(mesh: Mesh): void {
    const angle = 0.04 * mesh.getScene().getAnimationRatio();
    const { rotation, rotationQuaternion } = mesh;
    if (rotationQuaternion) {
        // Imported models have one, and as long as they do, their angles mean nothing.
        mesh.rotationQuaternion = Quaternion.FromEulerAngles(0, angle, 0).multiply(rotationQuaternion);
    } else {
        rotation.y += angle;
    }
}
