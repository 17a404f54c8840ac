// These styles come first, because those of the screens build on them.
import "./styles/index.css";
import { StrictMode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { Boundary } from "./parts/Boundary.tsx";
import { loadTheRest } from "./parts/later.tsx";
import { App } from "./shell/App.tsx";
import { initTheme } from "./lib/appearance.ts";
import { watchForCopiedPictures } from "./lib/copied-picture.ts";

const root = document.getElementById("root");
if (!root) throw new Error("missing #root element");

const REST_AFTER_MS = 1_000;

// Whoever has loaded the page anew while it signed in may have gone.
void assistant.accountGiveUp();
initTheme();
// Drawn at once, because the host sends earlier events as soon as the page has loaded.
flushSync(() =>
  createRoot(root).render(
    <StrictMode>
      <Boundary>
        <App />
      </Boundary>
    </StrictMode>,
  ),
);

void watchForCopiedPictures();

// Before that, the first screen needs the time to read its documents.
setTimeout(() => void loadTheRest(), REST_AFTER_MS);
