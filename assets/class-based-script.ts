import { Quaternion } from "@korvale/core/Maths/math";
import type { Mesh } from "@korvale/core/Meshes/mesh";

export default class MyScriptComponent {
    public constructor(public mesh: Mesh) {}

    public onStart(): void {
        // Do something when the script is loaded. The constructor runs before its properties have the values of the inspector
    }

    public onUpdate(): void {
        // Called before animations and physics. What follows something, such as a camera, does so in scene.onBeforeRenderObservable
        const angle = 0.04 * this.mesh.getScene().getAnimationRatio();
        const { rotation, rotationQuaternion } = this.mesh;
        if (rotationQuaternion) {
            // Imported models have one, and as long as they do, their angles mean nothing.
            this.mesh.rotationQuaternion = Quaternion.FromEulerAngles(0, angle, 0).multiply(rotationQuaternion);
        } else {
            rotation.y += angle;
        }
    }
}
