/*
 * Drives the account screens of the console through a real page: signing in, registering,
 * resetting a password and accepting an invitation. The tests work on the page by test id and take
 * a hidden login screen as the sign that the person is in. What a person would get by e-mail comes
 * from the range, which confirms an address or hands over the token of the last letter. Steps
 * follow the order of the screens, since each one is reached from the one before.
 */
import { expect, test } from './range';

test('a person stays signed in over a reload, with and without the server', async ({ page, range }) => {
  await range.openConsole();
  await range.signIn('owner', 'wrong');
  await expect(page.getByTestId('auth-error')).toHaveText('Неверный email или пароль.');
  await range.signIn('owner');
  await expect(page.getByTestId('login-screen')).toBeHidden();

  // The outage starts before the reload, so the page has to come up again without help from the
  // server.
  await range.play({ outage: true });
  await page.reload();
  await expect(page.getByText('Восстанавливаем сессию…')).toBeHidden();
  // `toBeHidden` also holds for an element that does not exist, so a blank page would pass the
  // checks around this one. Something must have been rendered.
  await expect(page.locator('#root')).not.toBeEmpty();
  await expect(page.getByTestId('login-screen')).toBeHidden();
  // Keys and values of both stores end up in one string, so the word may turn up in neither.
  const readable = await page.evaluate(() => JSON.stringify([{ ...localStorage }, { ...sessionStorage }]));
  expect(readable).not.toContain('token');
});

test('an owner registers, confirms the e-mail and signs in', async ({ page, range }) => {
  await range.openConsole();
  await page.getByTestId('login-register-link').click();
  // The keys are the ends of test ids: `first-name` fills `registration-first-name`.
  const person = { 'first-name': 'Анна', 'last-name': 'Новая', email: 'anna@range.test', phone: '+79990000000' };
  for (const [key, text] of Object.entries(person)) await page.getByTestId(`registration-${key}`).fill(text);
  await page.getByTestId('registration-password').fill('long-enough-1');
  await page.getByTestId('registration-submit').click();
  await expect(page.getByTestId('auth-notice')).toContainText('Письмо отправлено.');

  await page.getByTestId('verification-return-login').click();
  // The right password is not enough yet: before the address is confirmed, signing in leads back
  // to the verification notice, which is why the return button is needed a second time.
  await range.signIn('anna', 'long-enough-1');
  await expect(page.getByTestId('auth-notice')).toContainText('Подтвердите email');
  await range.confirmEmail(person.email);
  await page.getByTestId('verification-return-login').click();
  await range.signIn('anna', 'long-enough-1');
  await expect(page.getByTestId('login-screen')).toBeHidden();
});

test('a forgotten password is replaced with the letter', async ({ page, range }) => {
  await range.openConsole();
  await page.getByTestId('login-field').fill('tech@range.test');
  await page.getByTestId('login-forgot-link').click();
  await page.getByTestId('forgot-submit').click();
  // Waiting for the notice keeps the lookup of the letter below from running ahead of the request.
  await expect(page.getByTestId('auth-notice')).toBeVisible();

  await page.getByTestId('forgot-reset-link').click();
  await page.getByTestId('reset-token').fill((await range.lastLetterTo('tech@range.test')).token);
  await page.getByTestId('reset-password').fill('another-one-1');
  await page.getByTestId('reset-confirmation').fill('another-one-1');
  await page.getByTestId('reset-submit').click();
  await expect(page.getByTestId('login-field')).toHaveValue('tech@range.test');
  await range.signIn('tech', 'another-one-1');
  await expect(page.getByTestId('login-screen')).toBeHidden();
});

test('an invited person joins with the link of the letter', async ({ page, range }) => {
  await range.openConsole();
  await page.getByTestId('login-invitation-link').click();
  // The whole link goes into the token field, so the screen has to find the `token` parameter in
  // it by itself.
  const link = 'https://range.invalid/wp-content/api/rangeV1.php?action=invite.info&token=demo-invite-0001';
  await page.getByTestId('invitation-token').fill(link);
  await page.getByTestId('invitation-check').click();
  await expect(page.getByTestId('invitation-summary')).toContainText('Оператор • Арена');

  await page.getByTestId('invitation-first-name').fill('Иван');
  await page.getByTestId('invitation-last-name').fill('Петров');
  await page.getByTestId('invitation-password').fill('long-enough-1');
  await page.getByTestId('invitation-confirmation').fill('long-enough-1');
  await page.getByTestId('invitation-accept-new').click();
  await expect(page.getByTestId('invitation-screen')).toBeHidden();
  await expect(page.getByTestId('login-screen')).toBeHidden();
});
