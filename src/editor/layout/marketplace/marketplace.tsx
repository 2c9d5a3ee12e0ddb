/*
 * Keeps the state of a marketplace search and runs each request through _search, which reads
 * service, text and filters from that state. Callers that change these therefore wait for setState
 * to finish before they search. A running number tells the newest request from older ones, whose
 * answers are dropped. Paging works with a stack of tokens: going on adds one, going back removes
 * one, and the stack is stored only once the page has arrived. The first search waits until the
 * panel has a size.
 */
import { Search, Settings, SlidersHorizontal } from "lucide-react";
import { Component, createRef } from "react";
import { MarketplaceAssetInspectorObject, MarketplaceAssetView } from "../../../marketplace/asset-view.tsx";
import { describeFailure } from "../../../marketplace/describe-failure.ts";
import type { MarketplaceProvider } from "../../../marketplace/provider.ts";
import type { MarketplaceAsset, MarketplaceFilters } from "../../../marketplace/records.ts";
import { getProviders } from "../../../marketplace/registry.ts";
import { openMarketplaceSettings } from "../../../marketplace/settings.tsx";
import { listen } from "../../../tools/listen.ts";
import { reasonOf } from "../../../tools/reason.ts";
import { waitUntil } from "../../../tools/tools.ts";
import { Button } from "../../../ui/button.tsx";
import { PanelToolbar } from "../../../ui/panel-toolbar.tsx";
import { PopoverButton } from "../../../ui/popover-button.tsx";
import { SearchField } from "../../../ui/search-field.tsx";
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from "../../../ui/select.tsx";
import type { Editor } from "../../main.tsx";
import { SearchFilters } from "./filters.tsx";
import { MarketplaceFooter, MarketplaceGrid } from "./results.tsx";

interface MarketplaceState {
	selectedProvider: MarketplaceProvider;
	query: string;
	filters: MarketplaceFilters;
	assets: MarketplaceAsset[];
	loading: boolean;
	/**
	 * Undefined when the service gives no total, and while a newly chosen service hasn't answered
	 * yet.
	 */
	totalCount: number | undefined;
	/** Why the last search has failed. The results shown are those of an earlier one. */
	failure: string | null;
	selectedAsset: MarketplaceAsset | null;
	currentPage: number;
	/** The tokens of the pages from the first to this one; the first has none. */
	pageTokenStack: (string | undefined)[];
	/**
	 * Undefined on the last page, which disables the button for the next one.
	 */
	nextPageToken: string | undefined;
	isMaximized: boolean;
}

/**
 * Shared between resets, which is fine as paging builds new arrays and never changes this one.
 * With a next token "t2" the stack becomes [undefined, "t2"], which is page 2; going back cuts it
 * to [undefined], page 1.
 */
const firstPage = { currentPage: 1, pageTokenStack: [undefined] };

/** Searches the services of assets, one page at a time. What is clicked shows in the inspector, which imports it. */
export class EditorMarketplaceBrowser extends Component<{ editor: Editor }, MarketplaceState> {
	/**
	 * Has to stand before `state`, whose initial value reads it, as class fields are set in order.
	 */
	private readonly _providers = getProviders();
	override state: MarketplaceState = {
		selectedProvider: this._providers[0]!, // the list is never empty
		query: "",
		filters: this._providers[0]!.defaultFilters,
		assets: [],
		loading: true, // the first search starts when the panel is first visible
		totalCount: undefined,
		failure: null,
		selectedAsset: null,
		...firstPage,
		nextPageToken: undefined,
		isMaximized: false,
	};

	private readonly _view = createRef<HTMLDivElement>();
	/**
	 * The number of the newest search. Zero also means that none has started, which the observer
	 * and the settings listeners check.
	 */
	private _searches = 0;
	private _isMounted = false;
	/**
	 * What has to be called on unmount to end the subscriptions.
	 */
	private readonly _stops: (() => void)[] = [];
	/** A hidden tab has no size, and starts no requests. */
	private readonly _sizes = new ResizeObserver(() => {
		// The width is 0 while the tab is hidden. Later changes of size find a count above 0 and
		// start nothing.
		if (this._view.current?.clientWidth && this._searches === 0) {
			void this._search();
		}
	});

	override componentDidMount() {
		this._isMounted = true;
		const { editor } = this.props;
		// An observer also reports the size an element has at the start, so a panel that is
		// visible at once needs no resizing to search.
		this._sizes.observe(this._view.current!);
		// Changed settings, such as those of another service, repeat the search with the current
		// one. Before the first search they are ignored, since that one will use them anyway.
		this._stops.push(...this._providers.map((provider) => provider.onSettingsChanged(() => this._searches > 0 && void this._search())));
		void waitUntil(() => editor.layout).then(() => {
			// The panel may have been removed during the wait, and a listener added then would
			// never be stopped.
			if (this._isMounted) {
				const update = () => this.setState({ isMaximized: editor.layout.isTabMaximized("marketplace") });
				this._stops.push(listen(editor.layout.onLayoutChanged, update));
				// The tab may already be maximized, and the listener only hears of later changes.
				update();
			}
		});
	}

	override componentWillUnmount() {
		this._isMounted = false;
		this._sizes.disconnect();
		// splice(0) empties the list as it returns it, so no subscription can be ended twice.
		for (const stop of this._stops.splice(0)) {
			stop();
		}
	}

	getProviderBySource(source: string): MarketplaceProvider | undefined {
		return this._providers.find(({ id }) => id === source);
	}

	/** Resolves when the search has ended, successfully or not. `filters` replaces the default ones. */
	async selectProviderAndSearch(source: string, query?: string, filters?: MarketplaceFilters): Promise<void> {
		this.props.editor.layout.selectTab("marketplace");
		const provider = this.getProviderBySource(source);
		if (!provider) {
			// As the method is async, this reaches the caller as a rejected promise.
			throw new Error(`Unknown marketplace source: ${source}`);
		}
		await this._selectProvider(provider, query, filters);
	}

	setSearchQuery(query: string): void {
		this.props.editor.layout.selectTab("marketplace");
		// The search runs in the callback because this.state still has the old text right after
		// setState. Service and filters stay as they are.
		this.setState({ query }, () => void this._search());
	}

	/**
	 * Without a query the current text is kept, so switching the service repeats the same search
	 * there. Given filters are laid over the defaults of the service, so those not named keep
	 * their default.
	 */
	private _selectProvider(provider: MarketplaceProvider, query = this.state.query, filters: MarketplaceFilters = {}): Promise<unknown> {
		const state = {
			query,
			filters: { ...provider.defaultFilters, ...filters },
			assets: [],
			selectedAsset: null,
			totalCount: undefined,
			nextPageToken: undefined,
		};
		// Old results are cleared in the same update as the service changes, so assets of one
		// service are never shown under another. The promise resolves after the search that
		// follows, even if that fails, since _search catches its errors.
		return new Promise((resolve) =>
			this.setState({ selectedProvider: provider, ...state, ...firstPage }, () => void this._search().then(resolve)),
		);
	}

	/** Without a token, this starts a new search; otherwise it loads another page of the last one. Returns whether the result is shown. */
	private async _search(page?: { token: string | undefined }): Promise<boolean> {
		const { selectedProvider, query, filters } = this.state;
		const own = ++this._searches;
		// If search 1 is slow and search 2 starts, the count is 2, so the answer to search 1 is no
		// longer current and is dropped. The service is compared as well, because it changes in
		// the state shortly before its own search raises the count.
		const isCurrent = () => this._isMounted && own === this._searches && selectedProvider === this.state.selectedProvider;
		// The page number is reset only for a new search. Going back to page 1 passes an object
		// with an undefined token, which still counts as paging.
		this.setState({ loading: true, failure: null, ...(page ? {} : firstPage) } as MarketplaceState); // what isn't named stays
		try {
			const { assets, totalCount, nextPageToken } = await selectedProvider.search(query, page?.token, filters);
			if (!isCurrent()) {
				return false;
			}
			// The selection is dropped along with the page it belonged to.
			this.setState({ assets, totalCount, nextPageToken, selectedAsset: null });
			return true;
		} catch (error) {
			if (isCurrent()) {
				const failure = `Marketplace search failed: ${reasonOf(error)}`;
				// The console gets the plain reason, while the panel shows what describeFailure
				// makes of it. The assets aren't touched, so earlier results stay visible.
				this.props.editor.layout.console.error(failure);
				this.setState({ failure: describeFailure(selectedProvider, error, failure) });
			}
			return false;
		} finally {
			// An outdated search must not hide the spinner of the one that replaced it.
			if (own === this._searches) {
				this.setState({ loading: false });
			}
		}
	}

	private async _openPage(pageTokenStack: (string | undefined)[]) {
		// The last token on the stack is that of the wanted page. If the search fails or is
		// overtaken, the old stack stays, and with it the page number that matches the results on
		// screen.
		if (await this._search({ token: pageTokenStack.at(-1) })) {
			this.setState({ pageTokenStack, currentPage: pageTokenStack.length });
		}
	}

	/**
	 * An arrow function, so that `this` is kept when the grid calls it as onSelect.
	 */
	private readonly _select = (selectedAsset: MarketplaceAsset) => {
		const { layout } = this.props.editor;
		this.setState({ selectedAsset });
		layout.inspector.showTab("entity");
		// The asset is passed on together with the service that it came from.
		layout.inspector.setEditedObject(new MarketplaceAssetInspectorObject(selectedAsset, this.state.selectedProvider));
		// If the inspector were hidden, the click would seem to do nothing. A maximized panel shows the asset itself.
		if (!this.state.isMaximized) {
			layout.selectTab("inspector");
		}
	};

	override render() {
		const {
			assets,
			loading,
			failure,
			selectedAsset,
			isMaximized,
			currentPage,
			totalCount,
			pageTokenStack,
			nextPageToken,
			selectedProvider,
		} = this.state;
		// A failure is shown in one place: in a strip above earlier results, or inside the grid
		// when there are none.
		return (
			<div ref={this._view} className="flex h-full w-full" data-testid="marketplace">
				<div className="flex min-w-0 flex-1 flex-col">
					{this._renderToolbar()}
					{failure && assets.length > 0 && (
						<p role="alert" className="shrink-0 whitespace-normal border-b px-2 py-1 text-danger">
							{failure}
						</p>
					)}
					<MarketplaceGrid assets={assets} isLoading={loading} failure={failure} selectedId={selectedAsset?.id} onSelect={this._select} />
					<MarketplaceFooter
						count={assets.length}
						credit={selectedProvider.credit}
						page={currentPage}
						totalCount={totalCount}
						isLoading={loading}
						hasNext={nextPageToken !== undefined}
						onPrevious={() => void this._openPage(pageTokenStack.slice(0, -1))}
						onNext={() => void this._openPage([...pageTokenStack, nextPageToken])}
					/>
				</div>
				{isMaximized && selectedAsset && (
					<aside className="w-1/4 shrink-0 overflow-auto border-l">
						<MarketplaceAssetView
							editor={this.props.editor}
							object={new MarketplaceAssetInspectorObject(selectedAsset, selectedProvider)}
						/>
					</aside>
				)}
			</div>
		);
	}

	private _renderToolbar() {
		const { query, filters, selectedProvider } = this.state;
		// Asked for on each render, so the filter fields change along with the selected service.
		const definitions = selectedProvider.getSearchFilters();
		return (
			<PanelToolbar aria-label="Marketplace">
				<Select value={selectedProvider.id} onValueChange={(id) => void this._selectProvider(this.getProviderBySource(id)!)}>
					<SelectTrigger aria-label="Service" className="w-32 shrink-0">
						<SelectValue />
					</SelectTrigger>
					<SelectContent>
						{this._providers.map(({ id, title }) => (
							<SelectItem key={id} value={id}>
								{title}
							</SelectItem>
						))}
					</SelectContent>
				</Select>
				<form
					className="flex min-w-0 flex-1 items-center gap-1"
					onSubmit={(event) => {
						// Without this the browser would submit the form itself and load a page.
						// Typing only changes the state; the request starts here.
						event.preventDefault();
						void this._search();
					}}
				>
					<SearchField label="Search the marketplace" value={query} onChange={(query) => this.setState({ query })} />
					<Button type="submit" variant="ghost" size="icon" title="Search">
						<Search />
					</Button>
				</form>
				<PopoverButton
					aria-label="Search filters"
					title="Search filters"
					className="grid size-7 shrink-0 place-content-center rounded-md hover:bg-accent [&_svg]:size-4"
					content={() => (
						<SearchFilters
							definitions={definitions}
							filters={filters}
							onChange={(filters) => this.setState({ filters }, () => void this._search())}
							onReset={() => this.setState({ filters: selectedProvider.defaultFilters })}
						/>
					)}
				>
					<SlidersHorizontal aria-hidden />
				</PopoverButton>
				<Button
					variant="ghost"
					size="icon"
					title="Marketplace Settings"
					onClick={() => openMarketplaceSettings(this._providers, this.props.editor.state.projectPath ?? "")}
				>
					<Settings />
				</Button>
			</PanelToolbar>
		);
	}
}
