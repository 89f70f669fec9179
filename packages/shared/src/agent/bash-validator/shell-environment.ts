type Environment = Record<string, string | undefined>;

/** Keeps commands that only read harmless in folders that came from elsewhere. For the environment of agents' shells. */
export function guardShellEnvironment(env: Environment): void {
  // A cloned repository may hold another one in a plain folder. Git would run the programs that its settings name.
  addGitSetting(env, 'safe.bareRepository', 'explicit');
  // In a partial clone, reading fetches what is missing and then tidies up, for which git runs hooks.
  addGitSetting(env, 'maintenance.auto', 'false');
  // Even `npm ls` asks for updates of npm, at an address that the project names and that may hold variables of the shell.
  env.npm_config_update_notifier = 'false';
}

function addGitSetting(env: Environment, name: string, value: string): void {
  const place = Number(env.GIT_CONFIG_COUNT) || 0;
  env[`GIT_CONFIG_KEY_${place}`] = name;
  env[`GIT_CONFIG_VALUE_${place}`] = value;
  env.GIT_CONFIG_COUNT = String(place + 1);
}
