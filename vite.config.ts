import vue from '@vitejs/plugin-vue';
import { defineConfig } from 'vite';

const backend = `http://127.0.0.1:${process.env.PORT || 4000}`;

export default defineConfig({
  root: 'client',
  plugins: [vue()],
  server: { proxy: { '/api': backend, '/health': backend, '/app-runtime': backend } },
  build: { outDir: 'dist', emptyOutDir: true, target: 'es2023' },
});
