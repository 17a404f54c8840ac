/*
 * Checks how stored looks are read, applied and stepped through, with a fake bridge that records
 * the zoom factor.
 */
import { beforeEach, expect, test } from "vitest";
import { createFakeBridge, type FakeBridge } from "../../tests/stand-ins/fake-bridge.ts";
import {
  applyTextSize,
  getCardOpacity,
  getTextSize,
  initTheme,
  stepTextSize,
} from "./appearance.ts";

let bridge: FakeBridge;
const announced: string[] = [];
for (const type of ["themechange", "textsizechange"]) {
  window.addEventListener(type, () => announced.push(type));
}
// Used only where the test environment has no matchMedia; initTheme needs just addEventListener
// from it.
window.matchMedia ??= () => new EventTarget() as MediaQueryList;

beforeEach(() => {
  localStorage.clear();
  announced.length = 0;
  bridge = createFakeBridge();
  globalThis.assistant = bridge.api;
});

/**
 * "corvanth" is an old id, and "nocturne" is the look without an attribute. "constructor" is a
 * name every plain object inherits, so it must not be found among the renamed themes.
 */
const skins = [
  { stored: undefined, attribute: "paper" },
  { stored: "corvanth", attribute: "velmora" },
  { stored: "nocturne", attribute: undefined },
  { stored: "constructor", attribute: "paper" },
];
for (const { stored, attribute } of skins) {
  test(`the stored skin "${stored}" is there before the first paint, and nothing is written`, () => {
    if (stored) localStorage.setItem("assistant-theme", stored);
    localStorage.setItem("assistant-text-size", "large");
    // Compared again after initTheme, to show that starting up leaves the storage as it was.
    const before = JSON.stringify(localStorage);
    initTheme();
    expect(document.documentElement.dataset.theme).toBe(attribute);
    expect(bridge.zoomFactor()).toBe(1.12);
    expect(JSON.stringify(localStorage)).toBe(before);
    expect(announced).toEqual([]);
  });
}

test("stored card opacities are read in steps between clear and solid", () => {
  const read = ["0.33", "0.02", "-1", "1.2", "solid"].map((stored) => {
    localStorage.setItem("assistant-card-opacity", stored);
    return getCardOpacity();
  });
  // 0.33 is 6.6 steps of 0.05, rounded to 7; text that is no number counts as solid.
  expect(read).toEqual([0.35, 0, 0, 1, 1]);
});

test("the text grows and shrinks in steps that stop at both ends", () => {
  const after = (start: string, step: number) => {
    applyTextSize(start);
    stepTextSize(step);
    return getTextSize();
  };
  expect(after("largest", 1)).toBe("largest");
  expect(after("small", -1)).toBe("small");
  expect(after("large", 1)).toBe("larger");
  // A step of 0 is a reset, whatever the size was.
  expect(after("largest", 0)).toBe("default");
  expect(bridge.zoomFactor()).toBe(1);
});
