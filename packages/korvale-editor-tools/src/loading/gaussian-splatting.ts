// Games import this module for its side effect: it registers the formats of models and splats, so that they can be loaded while
// the game runs.
import "korvale-loaders";
