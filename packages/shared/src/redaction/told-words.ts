// Words of commands that tell nothing about a person. Whatever is missing here is left out of reports.

const names = (list: string): ReadonlySet<string> => new Set(list.split(/\s+/).filter(Boolean));

/** Run the program that follows them. */
export const WRAPPERS = names(
  "sudo doas env time nohup nice exec command xargs if then elif else while until do !",
);

/** Programs, each with the words right behind it that say what it is to do. */
export const PROGRAMS: ReadonlyMap<string, ReadonlySet<string>> = new Map(
  Object.entries({
    git: `add am apply bisect blame branch checkout cherry-pick clean clone commit config diff fetch grep init log ls-files
      merge mv pull push rebase reflog remote reset restore revert rev-parse rm show stash status submodule switch tag
      worktree`,
    "npm pnpm yarn bun":
      "add audit build ci config exec init install link list ls publish remove run start test update",
    "pip pip3 uv poetry pipx": "add freeze install list lock pip remove run show sync uninstall venv",
    "cargo go dotnet": "add build check clean fmt get install mod new publish restore run test tidy vet",
    "apt apt-get dnf yum pacman brew winget choco gem composer":
      "install list purge remove require search show uninstall update upgrade",
    "docker podman docker-compose":
      "build compose container cp create down exec image images inspect kill login logs network pull push restart rm run start stop up volume",
    "kubectl helm": "apply create delete describe exec get install logs patch rollout scale upgrade",
    "systemctl service launchctl": "disable enable reload restart start status stop",
    aws: "configure cp get iam lambda ls s3 s3api secretsmanager set ssm sts sync",
    "gcloud az gh glab heroku vercel netlify fly":
      "api auth config create deploy issue list login pr repo run secret view",
    "terraform vault": "apply destroy init kv login plan read validate write",
    openssl: "dgst enc genrsa pkcs12 rand req rsa s_client x509",
    [`[ 7z awk bash bat basename cat cd chmod chown cmake cp curl cut date deno df diff dig dirname dpkg du echo egrep export
      expect false ffmpeg fgrep file find ftp g++ gcc gpg grep gunzip gzip head htpasswd http id ip java javac jq keytool kill
      ldapsearch less ln ls lsof make mkdir mktemp mongo mongosh mount mv mysql mysqldump nc netstat node npx nslookup open
      osascript passwd perl pg_dump php ping pkill playwright powershell printf ps psql pwd pwsh pytest python python3 readlink
      redis-cli rg rm rmdir rsync ruby rustc scp sed seq set sftp sh sleep smbclient sort source sqlite3 ssh ssh-add
      ssh-keygen sshpass stat su tail tar tee test top touch tr tree true tsc tsx uname uniq unset unzip useradd vitest wc
      wget which whoami xdg-open zip zsh`]: "",
  }).flatMap(([programs, actions]) => [...names(programs)].map((name) => [name, names(actions)] as const)),
);

/** Names of long options. */
export const TOLD_OPTIONS = names(
  `all amend api-key author branch build cached check color config context cookie count data data-binary data-raw debug
   delete depth detach dev dir directory dry-run entrypoint env env-file exclude exit-code fail file filter fix follow force
   form format from global hard head header help host include init input insecure interactive json key label lines list
   location log-level long max-count max-time message method mode name name-only network no-cache no-edit no-pager
   no-verify oneline output owner parallel parents pass passphrase password path port porcelain prefix production profile
   project proxy quiet quit recursive region registry remote remove repo request reset retry reverse rm save save-dev
   secret set short show-error silent size soft sort source staged stat stdin strict tag tags target template test text
   timeout title token type update upgrade url user user-agent username value verbose version volume watch workspace yes`,
);
