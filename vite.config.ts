import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

const backend = `http://127.0.0.1:${process.env.PORT || 4000}`;

export default defineConfig({
  root: 'client',
  plugins: [vue()],
  // Parts of Vue and vue-i18n that the page doesn't use stay out of the bundle.
  define: {
    __VUE_OPTIONS_API__: false,
    __VUE_I18N_LEGACY_API__: false,
    __VUE_I18N_FULL_INSTALL__: false,
    __INTLIFY_DROP_MESSAGE_COMPILER__: true,
  },
  server: {
    proxy: {
      '/api': backend,
      '/health': backend,
      // These pages are told the address under which they were asked for.
      '/app-runtime': { target: backend },
      '/vnxapp-': { target: backend },
      '/help-offline.html': backend,
    },
  },
  build: { outDir: 'dist', emptyOutDir: true, target: 'es2023' },
});
