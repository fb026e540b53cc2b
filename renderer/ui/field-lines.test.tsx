/*
 * Measures whether the borders of fields, pressed buttons and the composer box stand out from the
 * grounds they may lie on, for each theme preset in light and dark. Colours are painted on a
 * canvas, read back as bytes and compared by the WCAG contrast ratio.
 */
import { expect, test } from 'vitest';
import { show } from '../testing/show.tsx';
import { applyThemePresetToRoot, themePresets } from './themes.ts';

type Colour = readonly [number, number, number, number];

const surface = document.createElement('canvas').getContext('2d', { willReadFrequently: true })!;

/** The colours one over the other, as the screen shows them. */
function painted(...colours: string[]): Colour {
  // White goes first so that the pixel is opaque and translucent colours blend as layers.
  for (const colour of ['white', ...colours]) {
    surface.fillStyle = colour;
    surface.fillRect(0, 0, 1, 1);
  }
  return surface.getImageData(0, 0, 1, 1).data as unknown as Colour;
}

function luminance([red, green, blue]: Colour): number {
  const [r, g, b] = [red, green, blue].map((part) => {
    // Bytes become shares of 1 and then linear light, so black gives 0 and white 1.
    const share = part / 255;
    return share <= 0.04045 ? share / 12.92 : ((share + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * r! + 0.7152 * g! + 0.0722 * b!;
}

function contrast(one: Colour, other: Colour): number {
  // The lighter one goes on top, so the order of the arguments doesn't matter: black and white
  // give 1.05 / 0.05 = 21.
  const [light, dark] = [luminance(one), luminance(other)].sort((a, b) => b - a);
  return (light! + 0.05) / (dark! + 0.05);
}

test.each(['light', 'dark'] as const)('fields and pressed buttons have a line that is seen, %s', (theme) => {
  const root = document.documentElement;
  show(
    <>
      <input className="field" />
      <button type="button" className="button" aria-pressed />
      <div className="composer-box" />
    </>,
  );
  root.classList.toggle('dark', theme === 'dark');
  const faint: string[] = [];
  for (const { id } of themePresets) {
    applyThemePresetToRoot(root, id, theme);
    for (const element of document.querySelectorAll<HTMLElement>('.field, .button, .composer-box')) {
      // A running transition would give a colour between two presets.
      element.style.transition = 'none';
      const { borderTopColor, backgroundColor } = getComputedStyle(element);
      for (const name of ['--window', '--sidebar', '--main', '--surface', '--surface-muted']) {
        const ground = getComputedStyle(root).getPropertyValue(name);
        const ratio = contrast(painted(ground, backgroundColor, borderTopColor), painted(ground));
        // Collected instead of thrown, so one run names every faint line.
        if (ratio < 3) faint.push(`${id}: ${element.className} on ${name} ${ratio.toFixed(2)}`);
      }
    }
  }
  // The root element outlasts the test, and a failed expectation would skip this if it came first.
  applyThemePresetToRoot(root, 'default', 'light');
  root.classList.remove('dark');
  expect(faint).toEqual([]);
});
