// Builds the application into build/. Filled by the rooms as they come.
