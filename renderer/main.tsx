import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { Boundary } from "./parts/Boundary.tsx";
import { App } from "./shell/App.tsx";
import { initTheme } from "./lib/appearance.ts";
import "./styles/index.css";

const root = document.getElementById("root");
if (!root) throw new Error("missing #root element");

initTheme();
createRoot(root).render(
  <StrictMode>
    <Boundary>
      <App />
    </Boundary>
  </StrictMode>,
);
