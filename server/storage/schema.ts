/** Times are ISO texts except in `tokens`, where they are milliseconds. Amounts are whole credits. */
export const schema = `
create table if not exists users (
  id text primary key,
  account_id text not null unique,
  username text not null unique,
  password text not null,
  created_at text not null,
  permanent integer not null default 0 check (permanent >= 0),
  monthly integer not null default 0 check (monthly >= 0),
  monthly_expires_at text,
  granted integer not null default 0,
  monthly_granted integer not null default 0,
  recharged integer not null default 0,
  used integer not null default 0,
  avatar_revision integer not null default 0,
  avatar_preset text not null default 'robot',
  avatar_asset text,
  avatar_updated_at text
) strict;

create table if not exists tokens (
  hash text primary key,
  user_id text not null,
  session_id text not null,
  kind text not null check (kind in ('access', 'refresh')),
  generation integer not null,
  expires_at integer not null
) strict;
create index if not exists tokens_of_session on tokens (session_id, generation);

create table if not exists holds (
  user_id text not null,
  kind text not null,
  subject text not null,
  points integer not null check (points >= 0),
  from_monthly integer not null,
  is_open integer not null default 1,
  charged integer not null default 0,
  primary key (user_id, kind, subject)
) strict;

create table if not exists ledger (
  seq integer primary key,
  id text not null unique,
  user_id text not null,
  type text not null,
  amount integer not null,
  balance_after integer not null,
  media text,
  provider_id text,
  model_id text,
  job_id text,
  note text,
  created_at text not null,
  source text not null unique
) strict;
create index if not exists ledger_of_user on ledger (user_id, seq);

create table if not exists jobs (
  id text primary key,
  user_id text not null,
  media text not null check (media in ('image', 'video')),
  key text not null,
  request text not null,
  inputs text not null,
  status text not null,
  error_message text,
  created_at text not null,
  finished_at text,
  unique (user_id, media, key)
) strict;
create index if not exists jobs_by_status on jobs (status);

create table if not exists artifacts (
  id text primary key,
  job_id text not null,
  position integer not null,
  mime_type text not null,
  size_bytes integer not null,
  unique (job_id, position)
) strict;

create table if not exists prompts (
  user_id text not null,
  key text not null,
  answer text not null,
  created_at text not null,
  primary key (user_id, key)
) strict;

create table if not exists assets (
  id text primary key,
  user_id text not null,
  purpose text not null check (purpose in ('input', 'library', 'avatar')),
  file text not null,
  role text not null,
  mime_type text not null,
  original_name text not null,
  size_bytes integer not null,
  sha256 text not null,
  status text not null check (status in ('pending', 'ready', 'given-up', 'purged')),
  created_at text not null
) strict;
create index if not exists assets_of_user on assets (user_id, purpose);

create table if not exists items (
  user_id text not null,
  id text not null,
  kind text not null,
  title text not null,
  media_type text not null,
  source_entity_id text not null,
  conflict_of_id text,
  revision integer not null,
  payload_file text not null,
  payload_sha256 text not null,
  asset_ids text not null,
  deleted_at text,
  updated_at text not null,
  seq integer not null,
  primary key (user_id, id)
) strict;
create index if not exists items_feed on items (user_id, seq);

create table if not exists orders (
  id text primary key,
  user_id text not null,
  key text not null,
  order_no text not null unique,
  channel text not null,
  plan_id text not null,
  status text not null,
  created_at text not null,
  expires_at text not null,
  paid_at text,
  unique (user_id, key)
) strict;

create table if not exists feedback (
  id text primary key,
  user_id text not null,
  message text not null,
  contact text,
  app_version text,
  user_agent text,
  created_at text not null
) strict;
`;
