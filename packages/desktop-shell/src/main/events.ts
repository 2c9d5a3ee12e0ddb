/** Typed events. `on` returns a function to unsubscribe. */
export class Events<Map extends { [K in keyof Map]: unknown[] }> {
	private listeners: { [K in keyof Map]?: Set<(...args: Map[K]) => void> } = {};

	on<K extends keyof Map>(event: K, listener: (...args: Map[K]) => void): () => void {
		const listeners = (this.listeners[event] ??= new Set());
		listeners.add(listener);
		return () => listeners.delete(listener);
	}

	once<K extends keyof Map>(event: K): Promise<Map[K]> {
		return new Promise((resolve) => {
			const stop = this.on(event, (...args) => {
				stop();
				resolve(args);
			});
		});
	}

	emit<K extends keyof Map>(event: K, ...args: Map[K]): void {
		for (const listener of [...(this.listeners[event] ?? [])]) {
			listener(...args);
		}
	}
}
