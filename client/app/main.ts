/*
 * Starts the page: loads the styles, mounts the app with its stores and texts, then watches for
 * long tasks.
 */
import '../shared/styles/fonts.css';
import '../shared/styles/tokens.css';
import '../shared/styles/components.css';
import '../shared/styles/highContrast.css';
import { createPinia } from 'pinia';
import { createApp } from 'vue';
import { showError } from '../shared/errors.ts';
import { clientI18n } from '../shared/i18n.ts';
import App from './App.vue';
import { watchLongTasks } from './longTasks.ts';

const app = createApp(App);
// Set before mounting, so that errors of the first rendering reach showError too.
app.config.errorHandler = showError;
app.use(createPinia()).use(clientI18n).mount('#app');
watchLongTasks();
