import type { PlainRecord } from "korvale";
import type { NavigationParameters, StoredObstacle } from "korvale-addons";
import { isRecord } from "../../../kinds/files/unread-values.ts";

export interface NavMeshStaticMeshEntry {
	/** Of a mesh of the scene. */
	id: string;
	enabled: boolean;
}

export type NavMeshObstacleMeshEntry = StoredObstacle;

/** What config.json of a ".navmesh" folder holds. */
export interface NavMeshConfiguration {
	navMeshParameters: NavigationParameters;
	staticMeshes: NavMeshStaticMeshEntry[];
	obstacleMeshes: NavMeshObstacleMeshEntry[];
	isolatedAreas: {
		remove: boolean;
		minimumArea: number;
		referenceNodeId?: string | null;
	};
	useLowestLods?: boolean;
}

/** 20 m². */
const defaultMinimumArea = 200_000;

/** Heights and widths are in cells of 10 scene units each. */
export const createNavMeshConfiguration = (): PlainRecord => ({
	navMeshParameters: { ch: 1, cs: 10, walkableHeight: 1, walkableRadius: 1, keepIntermediates: true },
	staticMeshes: [],
	obstacleMeshes: [],
});

const isNumber = (value: unknown) => typeof value === "number" && Number.isFinite(value);

/** Values that the editor uses as numbers. Others are kept as they are. */
const numericParameters = ["ch", "cs", "walkableHeight", "walkableRadius", "walkableSlopeAngle", "walkableClimb", "maxObstacles"];

/** Takes the valid values of a file, and returns the names of the others. */
export function readNavMeshConfiguration(stored: unknown): { configuration: NavMeshConfiguration; faults: string[] } {
	const faults: string[] = [];
	const expect = <T>(value: T, isValid: boolean, name: string, instead: T): T => {
		if (isValid) {
			return value;
		}
		faults.push(name);
		return instead;
	};
	const record: PlainRecord = expect(stored, isRecord(stored), "the whole file", {}) as PlainRecord;
	const fresh = createNavMeshConfiguration();
	const parameters: PlainRecord = {
		...expect(record.navMeshParameters, isRecord(record.navMeshParameters), "navMeshParameters", fresh.navMeshParameters),
	};
	for (const name of numericParameters) {
		const value = parameters[name];
		parameters[name] = expect(value, value === undefined || isNumber(value), name, fresh.navMeshParameters[name]);
		if (parameters[name] === undefined) {
			delete parameters[name];
		}
	}
	const readEntries = <T extends NavMeshStaticMeshEntry>(name: "staticMeshes" | "obstacleMeshes"): T[] => {
		const list: unknown[] = expect(record[name], Array.isArray(record[name]), name, []);
		return list.filter((entry, index): entry is T =>
			expect(true, isRecord(entry) && typeof entry.id === "string", `entry ${index + 1} of ${name}`, false),
		);
	};
	const areas: PlainRecord = isRecord(record.isolatedAreas) ? record.isolatedAreas : { remove: true };
	const configuration: NavMeshConfiguration = {
		...record,
		navMeshParameters: parameters,
		staticMeshes: readEntries("staticMeshes"),
		obstacleMeshes: readEntries("obstacleMeshes"),
		isolatedAreas: {
			...areas,
			remove: areas.remove === true,
			minimumArea: isNumber(areas.minimumArea) ? areas.minimumArea : defaultMinimumArea,
		},
	};
	// One look at a damaged file is enough.
	return { configuration, faults: isRecord(stored) ? faults : faults.slice(0, 1) };
}
