import { type AbstractMesh, type TransformNode, type UtilityLayer, Vector3 } from "korvale";
import { findMeeting, followExtent, type Meeting } from "./anchors.ts";
import { MagnetismMarker } from "./marker.ts";
import { Neighbours } from "./neighbours.ts";

// Meshes snap within a share of the dragged one's size, or of its distance from the camera if that is more.
const magnetismSizeRatio = 0.15;
const magnetismDistanceRatio = 0.02;
/** Only meshes up to this many times the size of the dragged one snap to its centre. */
const magnetismCenterSizeRatio = 4;

interface Pull {
	measure: ReturnType<typeof followExtent>;
	neighbours: Neighbours;
	/** The position without snapping. */
	free: Vector3;
	/** Where it was put last. */
	applied: Vector3;
}

/** Makes a dragged mesh or group snap to its neighbours while Shift is held. */
export class Magnetism {
	private readonly _marker: MagnetismMarker;
	private _pull: Pull | null = null;

	constructor(private readonly _layer: UtilityLayer) {
		this._marker = new MagnetismMarker(_layer);
	}

	/** The node stays where it is. */
	reset(): void {
		this._pull = null;
		this._marker.hide();
	}

	/** After each step of a drag, which has moved the node. */
	apply(node: AbstractMesh | TransformNode): void {
		const { position } = node;
		this._pull ??= {
			measure: followExtent(node),
			neighbours: new Neighbours(this._layer.originalScene, node),
			free: position.clone(),
			applied: position.clone(),
		};
		const { free, applied } = this._pull;
		free.addInPlace(position.subtract(applied));
		position.copyFrom(free);
		const meeting = this._findMeeting(this._pull);
		if (meeting) {
			const offset = meeting.target.subtract(meeting.source);
			position.addInPlace(node.parent ? Vector3.TransformDirection(offset, node.parent.getWorldMatrix().inverse()) : offset);
			this._marker.show(meeting.target);
		} else {
			this._marker.hide();
		}
		applied.copyFrom(position);
	}

	private _findMeeting({ measure, neighbours }: Pull): Meeting | null {
		const extent = measure();
		if (!extent) {
			return null;
		}
		const { minimumWorld, maximumWorld, centerWorld, anchors } = extent;
		const diagonal = maximumWorld.subtract(minimumWorld).length();
		const { camera } = this._layer;
		const distance = camera ? Vector3.Distance(camera.globalPosition, centerWorld) : 0;
		const radius = Math.max(diagonal * magnetismSizeRatio, distance * magnetismDistanceRatio);
		let corner: Meeting | null = null;
		let center: Meeting | null = null;
		for (const neighbour of neighbours.findNear(minimumWorld, maximumWorld, radius)) {
			if (neighbour.diagonal <= diagonal * magnetismCenterSizeRatio) {
				center = findMeeting([centerWorld], [neighbour.center], center, radius);
			}
			corner = findMeeting(anchors, neighbour.getAnchors(), corner, radius);
		}
		return center ?? corner;
	}
}
