interface SwitchedPart<Part, Values> {
	/** To whom the values are given back. */
	owner: object;
	find(): Part | null | undefined;
	read(part: Part): Values;
	/** `last` is what `read` returned when the owner's part was switched off last. */
	make(last: Values | undefined): Part;
}

/**
 * Remembers the values of what is switched off, since many only do that to compare. Never the object itself: undo steps may still
 * change that.
 */
export class SwitchedOff<Values> {
	private readonly _last = new WeakMap<object, Values>();

	/** For a switch that shows whether something exists. */
	convert<Part>({ owner, find, read, make }: SwitchedPart<Part, Values>) {
		return {
			show: (part: Part | null) => part !== null,
			store: (isOn: boolean): Part | null => {
				if (isOn) {
					return make(this._last.get(owner));
				}
				const part = find();
				if (part) {
					this._last.set(owner, read(part));
				}
				return null;
			},
		};
	}
}
