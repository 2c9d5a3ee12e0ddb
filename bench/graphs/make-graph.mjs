/** The file of a material of so many blocks, each connected to one or two before it, that moves with time. They lie side by side. */
export function makeGraph(count) {
	const blocks = [{ customType: "KORVALE.InputBlock", id: 1, name: "Time", source: "time" }];
	while (blocks.length < count - 1) {
		const id = blocks.length + 1;
		const wire = (name, blockId) => ({ name, blockId, output: "output" });
		blocks.push(
			id % 3 === 2
				? { customType: "KORVALE.InputBlock", id, name: `Value ${id}`, type: 1, value: 1 / id }
				: { customType: "KORVALE.AddBlock", id, name: `Sum ${id}`, inputs: [wire("left", id - 1), wire("right", Math.max(1, id - 3))] },
		);
	}
	const last = blocks.findLast(({ inputs }) => inputs) ?? blocks[0];
	blocks.push({
		customType: "KORVALE.FragmentOutputBlock",
		id: count,
		name: "Pixel",
		inputs: [{ name: "rgb", blockId: last.id, output: "output" }],
	});
	const columns = Math.ceil(Math.sqrt(count));
	const locations = blocks.map(({ id }, index) => ({ blockId: id, x: (index % columns) * 220, y: Math.floor(index / columns) * 130 }));
	return JSON.stringify({ customType: "KORVALE.NodeMaterial", name: "Material", uniqueId: count, blocks, editorData: { locations } });
}
