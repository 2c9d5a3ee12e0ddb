import type Jolt from "jolt-physics";
import type { PhysicsBody } from "../physicsBody.ts";
import { PhysicsMaterialCombineMode as Mode } from "../physicsKinds.ts";
import type { PhysicsLibrary } from "./library.ts";

const combine: Record<Mode, (a: number, b: number) => number> = {
	[Mode.GEOMETRIC_MEAN]: (a, b) => Math.sqrt(a * b),
	[Mode.MINIMUM]: Math.min,
	[Mode.MAXIMUM]: Math.max,
	[Mode.ARITHMETIC_MEAN]: (a, b) => (a + b) / 2,
	[Mode.MULTIPLY]: (a, b) => a * b,
};

/**
 * Materials can define how their values are combined with others; of two rules, the later one in the list is used. This needs a
 * JavaScript callback for each contact, which takes time, so it is only installed if a material has a rule that differs from
 * Jolt's own.
 */
export class CombineRules {
	private listener: Jolt.ContactListenerJS | null = null;
	/** Rules by the user data of the Jolt body. */
	private modes = new Map<number, { friction?: Mode; restitution?: Mode }>();

	constructor(
		private readonly library: PhysicsLibrary,
		private readonly system: Jolt.PhysicsSystem,
	) {}

	update(bodies: Iterable<PhysicsBody>): void {
		this.modes.clear();
		for (const body of bodies) {
			const { frictionCombine, restitutionCombine } = body.shape?.material ?? {};
			if (frictionCombine !== undefined || restitutionCombine !== undefined) {
				this.modes.set(body._number, { friction: frictionCombine, restitution: restitutionCombine });
			}
		}
		if (this.modes.size > 0 && !this.listener) {
			this.listen();
		}
	}

	private listen(): void {
		const { library } = this;
		const listener = new library.ContactListenerJS();
		const apply = (first: number, second: number, _manifold: number, settings: number) => {
			const a = library.wrapPointer(first, library.Body);
			const b = library.wrapPointer(second, library.Body);
			const ofA = this.modes.get(a.GetUserData());
			const ofB = this.modes.get(b.GetUserData());
			const contact = library.wrapPointer(settings, library.ContactSettings);
			const friction = Math.max(ofA?.friction ?? -1, ofB?.friction ?? -1);
			if (friction >= 0) {
				contact.mCombinedFriction = combine[friction as Mode](a.GetFriction(), b.GetFriction());
			}
			const restitution = Math.max(ofA?.restitution ?? -1, ofB?.restitution ?? -1);
			if (restitution >= 0) {
				contact.mCombinedRestitution = combine[restitution as Mode](a.GetRestitution(), b.GetRestitution());
			}
		};
		listener.OnContactValidate = () => library.ValidateResult_AcceptAllContactsForThisBodyPair;
		listener.OnContactAdded = apply;
		listener.OnContactPersisted = apply;
		listener.OnContactRemoved = () => {};
		this.system.SetContactListener(listener);
		this.listener = listener;
	}

	dispose(): void {
		if (this.listener) {
			this.library.destroy(this.listener);
			this.listener = null;
		}
	}
}
