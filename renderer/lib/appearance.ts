// The looks of the application on this device. What draws in its own colours uses onThemeChange.

import { onBridgeEvent } from "./bridge.ts";
import { readStored, writeStored } from "./stored.ts";

export interface Theme {
  id: string;
  label: string;
  tagline: string;
  preview: { bg: string; panel: string; accent: string; text: string };
}

/**
 * The id is what gets stored and set as data-theme; the label is only text. One theme's label can
 * resemble another's id, as with "Velmora" and "velmora", so look themes up by id.
 */
export const THEMES: readonly Theme[] = [
  {
    id: "paper",
    label: "Velmora",
    tagline: "Cream by day, teal by night",
    preview: { bg: "#f3ebdf", panel: "#fffcf6", accent: "#ff7a5c", text: "#1d2826" },
  },
  {
    id: "velmora",
    label: "Lumeria",
    tagline: "Teal-black, coral, hairlines",
    preview: { bg: "#0a1416", panel: "#122527", accent: "#ff7a5c", text: "#dff0ea" },
  },
  {
    id: "nocturne",
    label: "Nocturne",
    tagline: "The original dark shell",
    preview: { bg: "#16181d", panel: "#1e2128", accent: "#5b8def", text: "#d7dae0" },
  },
];

const DEFAULT_THEME = "paper";
/** The style sheet shows this theme when the page has no `data-theme` attribute. */
const BASELINE_THEME = "nocturne";
/**
 * Maps stored ids that are no longer in THEMES to their present ones. getTheme translates them at
 * each reading and does not rewrite the storage.
 */
const RENAMED_THEMES: Readonly<Record<string, string>> = { corvanth: "velmora" };

/**
 * Sorted from small to large, because stepTextSize moves by position. The second entry must stay
 * the default, since knownTextSize falls back to it by index.
 */
export const TEXT_SIZES = [
  { id: "small", label: "Small", scale: 0.9 },
  { id: "default", label: "Default", scale: 1 },
  { id: "large", label: "Large", scale: 1.12 },
  { id: "larger", label: "Larger", scale: 1.25 },
  { id: "largest", label: "Largest", scale: 1.4 },
] as const;

export type TextSizeId = (typeof TEXT_SIZES)[number]["id"];

export const CARD_OPACITY_STEP = 0.05;

const THEME_KEY = "assistant-theme";
const OPACITY_KEY = "assistant-card-opacity";
const TEXT_SIZE_KEY = "assistant-text-size";

export function getTheme(): string {
  const stored = readStored(THEME_KEY) ?? "";
  // Object.hasOwn keeps inherited names such as "constructor" from being taken for a renamed
  // theme.
  return knownTheme(Object.hasOwn(RENAMED_THEMES, stored) ? RENAMED_THEMES[stored] : stored);
}

/**
 * An unknown id is replaced by the default, and that is what gets stored. The event comes last, so
 * listeners already find the new attribute and the new stored value.
 */
export function applyTheme(id: string): void {
  const theme = knownTheme(id);
  paintTheme(theme);
  writeStored(THEME_KEY, theme);
  announceTheme(theme);
}

/**
 * Returns the function that removes the listener again.
 */
export function onThemeChange(listener: () => void): () => void {
  window.addEventListener("themechange", listener);
  return () => window.removeEventListener("themechange", listener);
}

export function getCardOpacity(): number {
  const stored = readStored(OPACITY_KEY);
  // Nothing stored means solid.
  return stored === null ? 1 : normalOpacity(Number.parseFloat(stored));
}

/**
 * Returns the value actually used, which can differ from the one passed: 0.33 becomes 0.35.
 */
export function applyCardOpacity(value: number): number {
  const opacity = normalOpacity(value);
  paintCardOpacity(opacity);
  writeStored(OPACITY_KEY, String(opacity));
  return opacity;
}

export function getTextSize(): TextSizeId {
  return knownTextSize(readStored(TEXT_SIZE_KEY)).id;
}

/**
 * The size is stored before the event, so a listener that calls getTextSize gets the new one.
 */
export function applyTextSize(id: string): TextSizeId {
  const size = knownTextSize(id);
  assistant.setZoomFactor(size.scale);
  writeStored(TEXT_SIZE_KEY, size.id);
  window.dispatchEvent(new CustomEvent("textsizechange", { detail: { id: size.id } }));
  return size.id;
}

/** 0 goes back to the default size. */
export function stepTextSize(delta: number): void {
  if (delta === 0) return void applyTextSize("default");
  const index = TEXT_SIZES.findIndex((size) => size.id === getTextSize()) + delta;
  // Held within the list, so a step beyond either end applies the outermost size again.
  const size = TEXT_SIZES[Math.min(Math.max(index, 0), TEXT_SIZES.length - 1)];
  if (size) applyTextSize(size.id);
}

/** Whether the screens are dark now. The default theme follows the system. */
export function isDark(): boolean {
  // Every theme but "paper" counts as dark, whatever the system says.
  return getTheme() !== "paper" || matchMedia("(prefers-color-scheme: dark)").matches;
}

/** Applies the stored looks before anything is drawn, so there is no "themechange" event. */
export function initTheme(): void {
  paintTheme(getTheme());
  paintCardOpacity(getCardOpacity());
  // Sets the zoom directly, because applyTextSize would also write to the storage and send an
  // event.
  assistant.setZoomFactor(knownTextSize(getTextSize()).scale);
  // These listeners are not removed here, so this is meant to run once per page.
  onBridgeEvent(["text-size-step"], (event) => stepTextSize(event.delta));
  // The default theme changes its colours with the system's light and dark mode.
  window
    .matchMedia("(prefers-color-scheme: dark)")
    .addEventListener("change", () => announceTheme(getTheme()));
}

function knownTheme(id: string | undefined): string {
  return THEMES.some((theme) => theme.id === id) ? (id ?? DEFAULT_THEME) : DEFAULT_THEME;
}

function knownTextSize(id: string | null) {
  return TEXT_SIZES.find((size) => size.id === id) ?? TEXT_SIZES[1];
}

function paintTheme(theme: string): void {
  const { dataset } = document.documentElement;
  // The attribute must go for this theme, or the style sheet would keep showing the one before.
  if (theme === BASELINE_THEME) delete dataset.theme;
  else dataset.theme = theme;
}

function announceTheme(id: string): void {
  window.dispatchEvent(new CustomEvent("themechange", { detail: { id } }));
}

function paintCardOpacity(opacity: number): void {
  document.documentElement.style.setProperty("--pp-card-opacity", String(opacity));
}

function normalOpacity(value: number): number {
  if (!Number.isFinite(value)) return 1;
  // Multiplying by 0.05 leaves tiny errors, such as 0.35000000000000003 for 7 steps. Rounding to
  // hundredths in the next line removes them before the value is stored.
  const stepped = Math.round(value / CARD_OPACITY_STEP) * CARD_OPACITY_STEP;
  return Math.min(1, Math.max(0, Math.round(stepped * 100) / 100));
}
