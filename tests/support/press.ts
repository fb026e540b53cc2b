import type { Page } from 'puppeteer-core';

/**
 * Presses what the selector finds, once a user could: it is there, stands still, can be used, and nothing lies over it, as
 * a dialog does until the answer has come.
 */
export async function press(page: Page, selector: string): Promise<void> {
  const found = page.locator(selector).filter((element) => {
    element.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    const { x, y, width, height } = element.getBoundingClientRect();
    const top = document.elementFromPoint(x + width / 2, y + height / 2);
    return element.contains(top) || top?.contains(element) === true;
  });
  await found.click();
}

/** Presses the control with this name. */
export const pressNamed = (page: Page, name: string, role = 'button'): Promise<void> =>
  press(page, `::-p-aria([name="${name}"][role="${role}"])`);
