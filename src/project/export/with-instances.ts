import type { InstancedMesh, Mesh, Node, PlainRecord } from "korvale";

/** A node with its record, and each of its instances with its own, which stands within that one. */
export function withInstances<T extends Node>(node: T, record: PlainRecord): [T | InstancedMesh, PlainRecord][] {
	const instances = new Map((node as Partial<Mesh>).instances?.map((instance) => [instance.id, instance]));
	const records: PlainRecord[] = record.instances ?? [];
	return [[node, record], ...records.map((own): [InstancedMesh, PlainRecord] => [instances.get(own.id)!, own])]; // written from the same list
}
