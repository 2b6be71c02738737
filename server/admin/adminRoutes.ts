/*
 * Serves the administration pages under one path: a GET shows the login form or a table, and a
 * POST checks the password and sets a cookie. The cookie carries its own expiry time with a
 * signature over it, so the handlers keep no list of sessions. A successful login answers 303,
 * which makes the browser fetch the page again with GET.
 */
import { limitTries, tooManyTries } from '../accounts/limitTries.ts';
import type { Call } from '../http/Call.ts';
import { Reply } from '../http/Reply.ts';
import type { Routes } from '../http/routes.ts';
import type { Services } from '../createServices.ts';
import type { Signer } from '../storage/createSigner.ts';
import { type AdminView, adminViews } from './adminViews.ts';
import { createLoginPage, createTablePage } from './createAdminPage.ts';

const sessionLength = 12 * 3_600_000;
const headers = {
  'content-security-policy':
    "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'",
};

/** What the server keeps, to read only, for whoever knows the administrator's password. */
export function adminRoutes({ database, clock }: Services, password: string, signer: Signer): Routes {
  const tries = limitTries(clock);

  const isSignedIn = (call: Call): boolean => {
    // The cookie's name must open the header or follow "; ", so a longer name that ends in "admin"
    // doesn't match.
    const [, expires = '', signature = ''] = /(?:^|; )admin=(\d+)\.([\w-]+)/.exec(call.header('cookie')) ?? [];
    return signer.verify(`session ${expires}`, signature) && Number(expires) > clock().getTime();
  };

  return {
    'GET /admin': (call) => {
      if (!isSignedIn(call)) return Reply.html(createLoginPage(), 200, headers);
      const wanted = call.query.get('view') ?? '';
      // A plain lookup would also find inherited names such as "constructor"; any unknown view
      // shows the users.
      const view: AdminView = Object.hasOwn(adminViews, wanted) ? (wanted as AdminView) : 'users';
      return Reply.html(createTablePage(view, database.rows(adminViews[view].sql)), 200, headers);
    },
    'POST /admin': async (call) => {
      const given = new URLSearchParams((await call.readBody(10_000)).toString()).get('password') ?? '';
      if (!tries.mayTry('')) return Reply.html(createLoginPage(tooManyTries), 429, headers);
      // The prefixes "password" and "session" keep the two kinds of signed text apart.
      if (!signer.verify(`password ${given}`, signer.sign(`password ${password}`))) {
        return Reply.html(createLoginPage('密码不正确。'), 401, headers);
      }
      const expires = clock().getTime() + sessionLength;
      const cookie = `admin=${expires}.${signer.sign(`session ${expires}`)}; Path=/admin; HttpOnly; SameSite=Strict`;
      return new Reply(Buffer.alloc(0), { location: '/admin', 'set-cookie': cookie }, 303);
    },
  };
}
