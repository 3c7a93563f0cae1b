import type { Component } from 'vue';

/** Pages of the settings screen that belong to other screens' areas; the frame, which knows all screens, puts them in. */
export const settingsPages: Record<string, Component | undefined> = {};
