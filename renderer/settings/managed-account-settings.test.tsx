/*
 * Runs the account settings, the signed-out banner and the compact sign-in in a browser page
 * against a fake account. Each test shows one of them, then drives it by clicks or by changing the
 * fake, and waits for the text or role that should follow. The calls the page made are recorded in
 * a list that one test reads back. Two tables cover the credit bar and the initials.
 */
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { sampleUser } from '../testing/fake-account.ts';
import { showPane } from '../testing/show.tsx';
import { initials } from './account-card.tsx';
import { ManagedAccountSettings, SignedOutBanner } from './managed-account-settings.tsx';

/**
 * An exact name is needed because a loose one also matches inside longer names: "Cancel" would
 * find "Cancel login" too.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });
const show = () => showPane(<ManagedAccountSettings />, { managedModels: true });

test('a sign-in is followed from the button to the name, and can be given up', async () => {
  const { account } = show();
  await button('Sign in with browser').click();
  await expect.element(page.getByRole('status')).toHaveTextContent('Waiting for browser authorization…');
  await expect.element(button('Sign in with browser')).not.toBeInTheDocument();
  await button('Cancel login').click();
  await expect.element(page.getByRole('status')).toHaveTextContent('Login cancelled. You can try again.');
  await button('Sign in with browser').click();
  account.signIn(sampleUser('lin', { name: 'Mary Whitlock' }));
  await expect.element(page.getByText('Mary Whitlock').first()).toBeVisible();
  await expect.element(page.getByText('813 remaining')).toBeVisible();
  await expect.element(page.getByText('Access until May 1, 2031')).toBeVisible();
});

// The columns after the numbers are the text, the bar's max and its value. What remains stops at
// zero: 10 allowed and 12 used gives "0 remaining" with a full bar, 10 of 10. A quota of zero or
// null still gives a max of 1.
test.each([
  ['nothing allowed, something used', { quota: 0, used: 3 }, '0 remaining', 1, 1],
  ['more used than allowed', { quota: 10, used: 12 }, '0 remaining', 10, 10],
  ['numbers missing', { quota: null as never, used: undefined as never }, '0 remaining', 1, 0],
])('credits: %s', async (_, numbers, remaining, max, value) => {
  const { account } = show();
  // The word "soon" is no readable date, so the line about access has to be left out rather than
  // show an invalid one.
  account.signIn(sampleUser('lin', { ...numbers, expiresAt: 'soon' }));
  await expect.element(page.getByText(remaining)).toBeVisible();
  const bar = page.getByRole('progressbar').element() as HTMLProgressElement;
  expect([bar.max, bar.value]).toEqual([max, value]);
  await expect.element(page.getByText(/^Access/)).not.toBeInTheDocument();
});

test('several people share the device: one takes over, another is removed after a question', async () => {
  const { account, asked } = show();
  account.signIn(sampleUser('wang'));
  account.signIn(sampleUser('lin'));
  // The second sign-in made lin the current account, which is why wang is the one offered for
  // switching.
  await button('Switch to wang@hengxin.example').click();
  await expect.element(button('Switch to lin@hengxin.example')).toBeVisible();
  await button('Remove account wang@hengxin.example').click();
  // Focus starts on the harmless answer, so a stray Enter doesn't remove the account.
  await expect.element(button('Cancel')).toHaveFocus();
  await button('Confirm removal').click();
  await expect.element(button('Remove account wang@hengxin.example')).not.toBeInTheDocument();
  await expect.element(page.getByText('Your work, connected to your account')).toBeVisible();
  // Keeps only calls whose name ends in "Account", so other requests of the page don't disturb the
  // comparison. The order of the calls is checked as well.
  const changes = asked.filter(({ name }) => /Account$/.test(name)).map(({ name, args }) => [name, ...args]);
  expect(changes).toEqual([
    ['switchAccount', 'wang'],
    ['removeAccount', 'wang'],
  ]);
});

test('a refusal stays until the next action, whatever is loaded meanwhile', async () => {
  const { account, legal, push } = show();
  account.signIn(sampleUser('lin'));
  legal.logout = () => {
    throw new Error('请等待材料处理或取消正在运行的任务后再切换账号');
  };
  await button('Sign out').click();
  const refusal = page.getByRole('alert');
  await expect.element(refusal).toBeVisible();
  push('onAccountChanged', { ownerChanged: false });
  // Waits until the button works again before looking for the refusal a second time; checked
  // sooner, the alert might merely not have been cleared yet.
  await expect.element(button('Sign out')).toBeEnabled();
  await expect.element(refusal).toBeVisible();
  await button('Refresh account').click();
  await expect.element(refusal).not.toBeInTheDocument();
});

test('above a case stands why the account’s own work isn’t there, until somebody is signed in', async () => {
  const { account } = showPane(<SignedOutBanner />, { managedModels: true });
  const reason = page.getByText('You are not signed in. Each account has its own cases');
  await expect.element(reason).toBeVisible();
  account.signIn(sampleUser('lin'));
  await expect.element(reason).not.toBeInTheDocument();
});

test('at the composer there is only the sign-in, and nothing once somebody is signed in', async () => {
  const told = 'Your login has expired. Sign in again with your browser.';
  const { account } = showPane(<ManagedAccountSettings compact told={told} />, { managedModels: true });
  await expect.element(button('Sign in with browser')).toBeVisible();
  // A message that differs from the told text must appear, which shows that the later absence
  // comes from the two texts being equal.
  account.change({ authorization: { status: 'error', message: '账号资料无效' } });
  await expect.element(page.getByRole('alert')).toBeVisible();
  // It stands above the button already.
  account.change({ authorization: { status: 'error', message: told } });
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument();
  account.signIn(sampleUser('lin'));
  await expect.element(button('Sign in with browser')).not.toBeInTheDocument();
});

// The first letters of at most two words are taken, and extra spaces don't count. The third name
// begins with a character that fills two UTF-16 units, so taking a single unit would cut it in
// half.
test.each([
  [' north  wind river ', 'NW'],
  ['林知夏', '林'],
  ['𠮷野 太郎', '𠮷太'],
  ['', ''],
])('the letters of "%s"', (name, letters) => expect(initials(name)).toBe(letters));
