import { join } from "node:path";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";

/** Else the browser asks for the letters only when the first text is laid out, and does it twice. */
const earlyLetters: Plugin = {
  name: "early-letters",
  transformIndexHtml: {
    order: "post",
    handler(_html, { bundle = {} }) {
      const font = Object.keys(bundle).find((name) => name.includes("inter-latin-wght-normal"));
      if (!font) return [];
      const attrs = { rel: "preload", as: "font", href: `./${font}`, crossorigin: true };
      return [{ tag: "link", attrs, injectTo: "head-prepend" }];
    },
  },
};

/** One emoji would make the browser read and keep a whole file at two bytes a letter. */
const plainLetters: Plugin = {
  name: "plain-letters",
  generateBundle(_options, bundle) {
    const escaped = (letter: string) => `\\u${letter.charCodeAt(0).toString(16).padStart(4, "0")}`;
    for (const file of Object.values(bundle)) {
      if (file.type === "chunk") file.code = file.code.replace(/[^\0-\x7f]/g, escaped);
    }
  },
};

export default defineConfig({
  root: "renderer",
  base: "./",
  plugins: [react(), earlyLetters, plainLetters],
  resolve: { alias: { "/tour": join(import.meta.dirname, "tour") } },
  build: {
    outDir: "../build/renderer",
    // Windows that are open still load files of the build before.
    emptyOutDir: false,
    chunkSizeWarningLimit: 4000,
    rolldownOptions: {
      input: ["index.html", "tour.html"].map((page) => join(import.meta.dirname, "renderer", page)),
    },
  },
});
