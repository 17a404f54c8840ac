import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { App } from "./shell/App.tsx";
import { initTheme } from "./shell/appearance.ts";
import "./styles/index.css";

const root = document.getElementById("root");
if (!root) throw new Error("missing #root element");

initTheme();
createRoot(root).render(
  <StrictMode>
    <App />
  </StrictMode>,
);
