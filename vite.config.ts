import { resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { playwright } from '@vitest/browser-playwright';
import { defineConfig } from 'vitest/config';
import { findBrowser } from './platform/findBrowser.ts';

const executablePath = findBrowser();
const quiet = ['--disable-background-networking', '--disable-component-update', '--disable-sync'];

export default defineConfig({
  root: 'renderer',
  base: './',
  cacheDir: resolve(import.meta.dirname, 'node_modules/.vite'),
  plugins: [
    react({ compiler: true }),
    {
      name: 'allow-inline-scripts', // the development server puts one into the page
      apply: 'serve',
      transformIndexHtml: (html) => html.replace("script-src 'self'", "script-src 'self' 'unsafe-inline'"),
    },
  ],
  css: { transformer: 'lightningcss' },
  worker: { format: 'es' },
  build: {
    target: 'chrome130',
    outDir: '../dist/renderer',
    emptyOutDir: true,
    chunkSizeWarningLimit: 4000,
    // The page's content policy takes fonts from files only.
    assetsInlineLimit: (file) => (file.endsWith('.woff2') ? false : undefined),
  },
  server: { host: '127.0.0.1' },
  test: {
    root: '.',
    // Waits end as soon as what they wait for is there; only a fault makes them long, never a busy machine.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // One test that fails by chance must not keep good work from landing; scripts/check.mjs names it.
    retry: 1,
    expect: { poll: { timeout: 20_000 } },
    setupFiles: 'tests/setup.ts',
    projects: [
      { extends: true, test: { name: 'unit', include: ['tests/unit/**/*.test.ts'], isolate: false } },
      {
        extends: true,
        // A package that is first met in the middle of a run would bring a React of its own.
        optimizeDeps: { include: ['react-dom', 'react-dom/client', 'lucide-react', 'qrcode.react', 'ag-psd'] },
        test: {
          name: 'page',
          include: ['tests/page/**/*.test.{ts,tsx}'],
          setupFiles: ['tests/setup.ts', 'tests/page/setup.ts'],
          isolate: false,
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath, args: quiet } }),
            instances: [{ browser: 'chromium' }],
            viewport: { width: 1320, height: 860 },
          },
        },
      },
      {
        extends: true,
        // Here real pictures are drawn.
        test: { name: 'app', include: ['tests/app/**/*.test.ts'], expect: { poll: { timeout: 60_000 } } },
      },
    ],
  },
});
