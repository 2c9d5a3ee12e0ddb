import { GraphRisk, getRangeContent, type NodeParticleBlock, type RangeContent } from "korvale";
import type { Graph, Wire } from "../graph/graph.ts";

/**
 * Whether a block passes on numbers or colours, as far as its wires tell: by the inputs at the end of its outputs, or with
 * `isGiving` by its own inputs. If one side doesn't tell, the other counts.
 */
function findContents(start: NodeParticleBlock, isGiving: boolean, wires: readonly Wire<NodeParticleBlock>[]): RangeContent[] {
	const given = new Set<RangeContent>();
	const taken = new Set<RangeContent>();
	const blocks = new Set([start]);
	// Also over those that are found meanwhile.
	for (const block of blocks) {
		for (const { from, output, to, input } of wires) {
			const [gives, takes] = [getRangeContent(from.getOutputTypes(output)), getRangeContent(to.kind.types[input]!)];
			if (to === block && !takes) {
				gives ? given.add(gives) : blocks.add(from);
			} else if (from === block && !gives) {
				takes ? taken.add(takes) : blocks.add(to);
			}
		}
	}
	const [first, second] = isGiving ? [given, taken] : [taken, given];
	return [...(first.size > 0 ? first : second)];
}

const words = { number: "numbers", color: "colours" };

/** Why a wire would connect numbers to a colour input, or colours to a number input, even through several ranges and gradients. */
export function refuseMixture(
	{ from, output, to, input }: Wire<NodeParticleBlock>,
	all: readonly Wire<NodeParticleBlock>[],
): string | null {
	const others = all.filter((wire) => wire.to !== to || wire.input !== input);
	const [gives, takes] = [getRangeContent(from.getOutputTypes(output)), getRangeContent(to.kind.types[input]!)];
	const given = gives ? [gives] : findContents(from, true, others);
	const wanted = takes ? [takes] : findContents(to, false, others);
	const isFitting = given.length === 0 || wanted.length === 0 || given.some((content) => wanted.includes(content));
	return isFitting ? null : `"${input}" of "${to.name}" wants ${words[wanted[0]!]}, and "${from.name}" gives ${words[given[0]!]}.`;
}

/** Files may contain such wires from before they were rejected. Of all wires on the path, the first wrong one is returned. */
export function findMixture(graph: Graph<NodeParticleBlock>): GraphRisk | null {
	const wires = graph.getWires();
	for (const wire of wires.filter(({ from, output }) => getRangeContent(from.getOutputTypes(output)))) {
		const reason = refuseMixture(wire, wires);
		if (reason) {
			return new GraphRisk(reason.replace(/\.$/, ""), wire.to);
		}
	}
	return null;
}
